/**
 * English names of the scopes, reached as mapSharing.scope.local and mapSharing.scope.team.
 */
export default {
  scope: { local: 'Local', team: 'Company team' },
};
