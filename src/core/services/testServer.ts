import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { httpClient } from "./http";

export interface TestRequest {
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- whatever the test sent
  body: any;
}

export interface TestAnswer {
  status?: number;
  body?: unknown;
  /** Sent as it is, instead of `body` as JSON. */
  text?: string;
  type?: string;
  delay?: number;
}

/** A server on this machine for tests of calls. */
export async function startTestServer(answer: (request: TestRequest) => TestAnswer) {
  // Node's adapter words failures differently; this one behaves like a browser.
  httpClient.defaults.adapter = "fetch";
  const requests: TestRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const parts: Buffer[] = [];
    for await (const part of incoming) parts.push(part);
    const text = Buffer.concat(parts).toString();
    const { method = "", url = "", headers } = incoming;
    const request = { method, url, headers, body: text ? JSON.parse(text) : undefined };
    if (url !== "/api/health") requests.push(request);
    const { status = 200, body = {}, text: raw, type = "application/json", delay = 0 } = answer(request);
    setTimeout(() => response.writeHead(status, { "Content-Type": type }).end(raw ?? JSON.stringify(body)), delay);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { address, requests, close: () => (server.closeAllConnections(), server.close()) };
}
