/**
 * Chinese names of the scopes; keys in team would override these.
 */
export default {
  scope: { local: '本地', team: '公司团队' },
};
