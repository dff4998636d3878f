import axios, { AxiosError, type AxiosResponse } from "axios";
import { settings } from "@/core/settings";
import { firstRead } from "./firstReads";

/** The application's only HTTP client. The session is in a header; reading a cookie too would slow down every call. */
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

/** Whether a call goes to our own server, and may carry the session. */
export function isOwnServer(url: string, baseURL: string): boolean {
  const root = new URL(apiRoot());
  const address = URL.parse(httpClient.getUri({ url, baseURL }), root);
  return address?.origin === root.origin && address.pathname.startsWith(root.pathname);
}

/** Handles a failed call to the server. An answer that it returns replaces the failure. */
type FailureHandler = (failure: AxiosError) => Promise<AxiosResponse | void> | void;

const failureHandlers = new Set<FailureHandler>();

/** Adds a handler for failed calls, such as for an ended session or a supervisor's consent. */
export const onCallFailure = (handler: FailureHandler) => void failureHandlers.add(handler);

/** Reads the message of a failed download, which arrives as a file. */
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
