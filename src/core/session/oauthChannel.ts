/** On this channel "/oauth/callback" tells the page that asked for an authorisation what came of it. */
export const OAUTH_CHANNEL = "orbiva-oauth";
