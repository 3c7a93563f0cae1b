/** The link to a company's server: who speaks, how files come from there, and the brand that it gives. */
export { getAsset, getCachedBranding, getPublicBranding } from './branding.ts';
export { fetchFollowingRedirects } from './companyDownload.ts';
export { CLIENT_VERSION, getRequestAuth } from './companyServer.ts';
export { bindTokenKey, startExchange, syncToken } from './exchange.ts';
export { joinCompany, setMemberListener } from './member.ts';
export * from './templates/index.ts';
