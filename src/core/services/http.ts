import axios, { AxiosError, type AxiosResponse } from "axios";
import { settings } from "@/core/settings";
import { firstRead } from "./firstReads";

/**
 * The one HTTP client of the application. The session travels in a header; to look for a cookie as well would hold up
 * every call for a trip to the browser's own process.
 */
export const httpClient = axios.create({ xsrfCookieName: "" });

httpClient.interceptors.request.use((config) => {
  const answer = firstRead(config, httpClient.getUri(config));
  if (!answer) return config;
  const send = axios.getAdapter(config.adapter);
  config.adapter = async (call) => {
    const data = await answer;
    return data === undefined
      ? send(call)
      : { data, status: 200, statusText: "OK", headers: { "content-type": "application/json" }, config: call };
  };
  return config;
});

/** Scheme, host and port of the server, without a trailing slash. */
export const apiRoot = (): string => settings.serverUrl || globalThis.location?.origin || "http://localhost";

/** The full address of a path on the server, "/api/…" included. */
export const serverUrl = (path: string): string => `${apiRoot()}${path}`;

/** True when a call goes to the server itself, so that it may carry the session. */
export function isOwnServer(url: string, baseURL: string): boolean {
  const root = new URL(apiRoot());
  const address = URL.parse(httpClient.getUri({ url, baseURL }), root);
  return address?.origin === root.origin && address.pathname.startsWith(root.pathname);
}

/** Looks at a failed call to the server. An answer that it gives takes the place of the failure. */
type FailureHandler = (failure: AxiosError) => Promise<AxiosResponse | void> | void;

const failureHandlers = new Set<FailureHandler>();

/** Adds a step for failed calls to the server, such as the end of a session or a supervisor's consent. */
export const onCallFailure = (handler: FailureHandler) => void failureHandlers.add(handler);

/** Who asks for a file gets the server's refusal as a file too; its words are inside. */
async function unpackRefusal({ response }: AxiosError): Promise<void> {
  if (!(response?.data instanceof Blob) || !/json|text\/plain/.test(response.data.type)) return;
  const text = await response.data.text();
  try {
    response.data = JSON.parse(text);
  } catch {
    response.data = text;
  }
}

httpClient.interceptors.response.use(undefined, async (failure: unknown) => {
  if (failure instanceof AxiosError) await unpackRefusal(failure);
  if (
    failure instanceof AxiosError &&
    failure.response &&
    isOwnServer(failure.config?.url ?? "", failure.config?.baseURL ?? "")
  ) {
    for (const handler of failureHandlers) {
      const answer = await handler(failure);
      if (answer) return answer;
    }
  }
  throw failure;
});
