/** Broadcast channel on which "/oauth/callback" reports the result to the page that asked for the authorisation. */
export const OAUTH_CHANNEL = "orbiva-oauth";
