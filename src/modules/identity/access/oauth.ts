import type { LocationQuery } from "vue-router";

/** What the page that started an authorisation hears; it checks `state` before it believes the rest. */
interface OAuthOutcome {
  provider: string;
  code: string;
  state: string;
  error: string;
}

const read = (query: LocationQuery, name: string) => String([query[name]].flat()[0] ?? "");

export function readOutcome(query: LocationQuery): OAuthOutcome {
  const [provider, code, state] = ["provider", "code", "state"].map((name) => read(query, name));
  const refusal = read(query, "error_description") || read(query, "error");
  const error = refusal || (code ? "" : "O provedor não enviou a autorização.");
  return { provider: provider!, code: code!, state: state!, error };
}

/** A provider's error for people; most send a sentence, some only a code. */
export const explain = (error: string): string =>
  error === "access_denied" ? "A autorização foi recusada na página do provedor." : error;
