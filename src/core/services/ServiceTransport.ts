import { AxiosError, type AxiosResponse, type ResponseType } from "axios";
import { type App, hasInjectionContext, inject, markRaw, reactive } from "vue";
import type { Router } from "vue-router";
import type { Call } from "#schema/call.js";
import { pageKey } from "@/core/pages/page";
import type { useAppStore } from "@/core/stores/app";
import { $utils } from "@/core/format";
import { memberOf } from "@/core/format/text";
import {
  ehMensagemGenericaDeStatus,
  type ErrorRecord,
  errorRecord,
  mensagemDoCorpoDoErro,
  toErrorRecord,
} from "./errors";
import { probeServerHealth } from "./health";
import { apiRoot, httpClient, isOwnServer, onCallFailure } from "./http";
import type { OnceKey } from "./once";
import { endSession } from "./session";
import { noteChange, noteDone, noteWork } from "./unanswered";

export type AppStore = ReturnType<typeof useAppStore>;
type HttpVerb = Call<unknown, unknown>["verb"];
export type Headers = Record<string, string>;

export interface CallOptions {
  /** Timeout in milliseconds, instead of the service's own. */
  timeout?: number;
  /** Headers of this call, which replace all others. */
  HEADERS?: Headers;
  responseType?: ResponseType;
  /** Never join an identical running call. */
  skipDedup?: boolean;
  /** Idempotency key, for calls that create or move money, goods or documents. */
  once?: OnceKey;
  /** Says nothing about changes that were sent before it. */
  onlyReads?: boolean;
  /** The page is closing: the browser still sends the call. */
  isFarewell?: boolean;
}

export interface TransportOptions {
  timeout?: number;
  /** Base address for the paths of calls; missing: the server's "/api". */
  baseUrl?: string;
  /** The company to which the calls go; missing: that of the page. */
  org?: string;
  /** Replaces the headers of every call of this service. */
  getHeaders?: () => Headers;
}

const DEFAULT_TIMEOUT = 15_000;
const SESSION_HEADERS = ["token", "org", "grpc-metadata-tenant"];

const shared: { app?: App; store?: AppStore; router?: Router } = {};

/** Gives every service the application, its store and its router. Start-up calls it once, before the first screen. */
export function installServiceBase(app: App, store: AppStore, router: Router): void {
  // `markRaw`, because a reactive service would unwrap the router's refs.
  Object.assign(shared, { app, store, router: markRaw(router) });
  app.config.globalProperties.$utils = $utils;
}

declare module "vue" {
  interface ComponentCustomProperties {
    $utils: typeof $utils;
  }
}

onCallFailure((failure) => {
  if (shared.store && shared.router) endSession(failure, shared.store, shared.router);
});

/** Whether a call only reads. Others that do too are merely not shared. */
const isRead = (method: HttpVerb, url: string) => method === "GET" || /\/(list|facets)$/.test(url);

/** The slowest supported connection, in bytes per second. */
const SLOWEST = 60_000;

function bodyKey(body: unknown): string {
  if (body == null) return "";
  try {
    return JSON.stringify(body);
  } catch {
    return String(body);
  }
}

const isPlain = (body: unknown): boolean =>
  !body || [Object.prototype, Array.prototype].includes(Object.getPrototypeOf(body));

/** Fills "{org_id}" in a path from the request's "orgId"; the other members remain. */
function fillPath(path: string, request: object): { path: string; rest: Record<string, unknown> } {
  const rest: Record<string, unknown> = { ...request };
  const filled = path.replace(/\{(\w+)\}/g, (_, field: string) => {
    const value = rest[memberOf(field)];
    delete rest[memberOf(field)];
    // Without an id, "/tags/7" would become the address of another operation.
    if (value == null || value === "") throw errorRecord("O registro ainda não foi gravado.");
    return encodeURIComponent(String(value));
  });
  return { path: filled, rest };
}

/** Query string for a request without a body; lists repeat the name. */
function queryOf(request: Record<string, unknown>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(request)) {
    for (const entry of [value].flat()) if (entry != null && entry !== "") query.append(name, String(entry));
  }
  return query.size ? `?${query}` : "";
}

/** Whether the body is no valid JSON, because of a broken connection or a foreign page. */
function isBroken({ data, headers }: AxiosResponse): boolean {
  if (typeof data !== "string" || !data) return false;
  const type = String(headers["content-type"] ?? "");
  return type.includes("json") ? /^\s*[[{]/.test(data) : type.includes("text/html");
}

/** Base of all services: sends calls to the server. */
export class ServiceTransport {
  timeout: number;
  /** Timeout of the running call; null if there is none. */
  usedTimeOut: number | null = null;
  /** Shown over the screen as long as it is not empty. */
  loadingMessage = "";
  declare onBeforeRequest?: () => unknown;
  declare onAfterRequest?: () => void;
  declare _inflightRequests?: Map<string, Promise<AxiosResponse>>;

  /** The company of the page that created the service, to which its calls go even if another company is in front. */
  private pageOrg = hasInjectionContext() ? inject(pageKey, undefined)?.org : undefined;
  private ownBaseUrl?: string;
  private runningCalls = 0;
  /** Counts changes: a read sent before a change must not be shared with one after it. */
  private changes = 0;
  private markedLoading = false;

  /**
   * A service stands in templates as it is, so every service object is a reactive proxy: `this` in all methods and
   * fields of subclasses is that proxy, and whatever they set shows at once. Vue wraps nested objects only when
   * they are read, which keeps lists of many thousand rows cheap; code that walks a whole list takes `toRaw(list)`.
   * Subclasses use `private`, not `#name`: private names do not pass through a proxy.
   */
  constructor(options: TransportOptions = {}) {
    this.timeout = options.timeout || DEFAULT_TIMEOUT;
    this.ownBaseUrl = options.baseUrl;
    if (options.org) this.pageOrg = options.org;
    if (options.getHeaders) this.getHeaders = options.getHeaders;
    return reactive(this) as this;
  }

  get httpClient() {
    return httpClient;
  }

  get $utils() {
    return $utils;
  }

  get appStore(): AppStore | undefined {
    return shared.store;
  }

  get router(): Router | undefined {
    return shared.router;
  }

  private get org(): string {
    return this.pageOrg || this.appStore?.currentOrg.id || "";
  }

  get baseUrl(): string {
    return this.ownBaseUrl || `${apiRoot()}/api`;
  }

  set baseUrl(address: string) {
    this.ownBaseUrl = address;
  }

  /** True until the last of several overlapping calls has ended, and while a screen says so. */
  get loading(): boolean {
    return this.markedLoading || this.runningCalls > 0;
  }

  set loading(flag: boolean) {
    this.markedLoading = flag;
  }

  setLoading(flag: boolean): void {
    this.loading = flag;
  }

  /** Default headers, read anew for each call, so that a change of company counts at once. */
  getHeaders(): Headers {
    const headers: Headers = {
      "Access-Control-Allow-Origin": "*",
      "Access-Control-Allow-Headers": "access-control-allow-origin, access-control-allow-headers",
      "Access-Control-Allow-Methods": "GET, POST, PUT, DELETE, OPTIONS",
    };
    const token = this.appStore?.infoLogin.token;
    const org = this.org;
    return token && org ? { ...headers, Token: token, org } : headers;
  }

  /** Adds the gateway's headers to the options of a call. */
  getGrpcOption(options: CallOptions = {}): CallOptions & { HEADERS: Headers } {
    const given = options.HEADERS ?? {};
    return Object.assign(options, {
      HEADERS: {
        ...given,
        "Grpc-Metadata-tenant": given.org || given["Grpc-Metadata-org"] || this.org,
        Token: this.appStore?.infoLogin.token ?? "",
        "grpc-gateway": "true",
      },
    });
  }

  /** Calls a method of the schema, which defines the path, the verb and the types of both sides. */
  async call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ): Promise<Answer> {
    const { path, rest } = fillPath(method.path, request);
    // Some servers and proxies refuse a delete that has a body.
    const hasBody = method.verb !== "GET" && method.verb !== "DELETE";
    const { data } = await this[method.verb](
      hasBody ? path : path + queryOf(rest),
      hasBody ? request : undefined,
      method.onlyReads ? { ...options, onlyReads: true } : options,
    );
    return data || ({} as Answer);
  }

  GET(url: string, body?: unknown, options?: CallOptions) {
    return this.request(url, "GET", body, this.gatewayOptions(url, options));
  }

  POST(url: string, body?: unknown, options?: CallOptions) {
    return this.request(url, "POST", body, this.gatewayOptions(url, options));
  }

  PUT(url: string, body?: unknown, options?: CallOptions) {
    return this.request(url, "PUT", body, this.gatewayOptions(url, options));
  }

  DELETE(url: string, body?: unknown, options?: CallOptions) {
    return this.request(url, "DELETE", body, this.gatewayOptions(url, options));
  }

  get(url: string, body?: unknown, options?: CallOptions) {
    return this.request(url, "GET", body, options);
  }

  post(url: string, body?: unknown, options?: CallOptions) {
    return this.request(url, "POST", body, options);
  }

  /** Makes a call, or joins an identical one that is already on its way. */
  // The answers of free paths have no type of their own; `call` has them.
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  async request(url: string, method: HttpVerb, body?: unknown, options: CallOptions = {}): Promise<AxiosResponse<any>> {
    await this.onBeforeRequest?.();
    if (options.skipDedup || options.once) return this._executeRequest(url, method, body, options);
    const inflight = (this._inflightRequests ??= markRaw(new Map<string, Promise<AxiosResponse>>()));
    // The key includes the company: the same call for another one must not be joined.
    const key = `${this.org}:${method}:${url}:${bodyKey(body)}${isRead(method, url) ? `:${this.changes}` : ""}`;
    const running = inflight.get(key);
    if (running) return running;
    const started = this._executeRequest(url, method, body, options).finally(() => inflight.delete(key));
    inflight.set(key, started);
    return started;
  }

  async _executeRequest(
    url: string,
    method: HttpVerb,
    body?: unknown,
    options: CallOptions = {},
  ): Promise<AxiosResponse> {
    const sent = bodyKey(body);
    // Besides the time for the answer, a picture or file needs its own to get there.
    const timeout = (options.timeout || this.timeout) + Math.floor(sent.length / SLOWEST) * 1000;
    const baseURL = this.baseUrl;
    const headers = this.headersFor(url, options);
    const content = [this.org, method, url, sent].join(" ");
    const isAnswered = options.once && noteWork(options.once, content);
    // Visitors may keep few keys, which have to be there for their payments. What a file holds is not in the text.
    const needsKey = !options.once && headers.Token && !isRead(method, url) && !options.responseType && isPlain(body);
    const register = `${this.org} ${url.split("/")[1]}`;
    const change = needsKey ? noteChange(register, content) : undefined;
    const once = options.once ?? change?.once;
    const requestId = once?.id;
    this.runningCalls++;
    this.usedTimeOut = timeout;
    try {
      const response = await httpClient.request({
        url,
        baseURL,
        method,
        data: body,
        headers: { ...headers, ...(requestId && { requestId }) },
        timeout,
        ...(options.responseType && { responseType: options.responseType }),
        ...(options.isFarewell && { adapter: "fetch", fetchOptions: { keepalive: true } }),
      });
      if (isBroken(response)) throw new AxiosError("Network Error", AxiosError.ERR_NETWORK);
      isAnswered?.();
      if (once && !options.onlyReads) noteDone(register);
      if (once?.id === requestId) once?.renew();
      return response;
    } catch (failure) {
      this.usedTimeOut = timeout;
      const record = this.processHttpErrorResponse(failure, url);
      // After a server error it is unknown how much was done.
      const { status = 500 } = (failure as AxiosError).response ?? {};
      if (status < 500) isAnswered?.();
      change?.end(status < 500 ? "refused" : "lost");
      // The work is already done, and the user has been told: what he asks for now is new work.
      if (record.code === "ALREADY_DONE" && once?.id === requestId) once?.renew();
      if (record.code === "NO_RESPONSE" && isOwnServer(url, baseURL)) {
        record.message = await probeServerHealth(`${apiRoot()}/api/health`, record.timeout ? timeout / 1000 : 0);
      }
      throw record;
    } finally {
      if (!isRead(method, url)) this.changes++;
      this.onAfterRequest?.();
      this.usedTimeOut = null;
      if (--this.runningCalls === 0) this.setLoading(false);
    }
  }

  processHttpErrorResponse(failure: unknown, url: string): ErrorRecord {
    return toErrorRecord(failure as Error, url, this.usedTimeOut ?? this.timeout);
  }

  mensagemDoCorpoDoErro = mensagemDoCorpoDoErro;
  ehMensagemGenericaDeStatus = ehMensagemGenericaDeStatus;

  private gatewayOptions(url: string, options?: CallOptions): CallOptions | undefined {
    const hasOwnHeaders = options?.HEADERS || this.getHeaders !== ServiceTransport.prototype.getHeaders;
    return hasOwnHeaders || !isOwnServer(url, this.baseUrl) ? options : this.getGrpcOption({ ...options });
  }

  /** Sends the session only to our own server, never to another host. */
  private headersFor(url: string, options: CallOptions): Headers {
    if (isOwnServer(url, this.baseUrl)) return options.HEADERS ?? this.getHeaders();
    return Object.fromEntries(
      Object.entries(options.HEADERS ?? {}).filter(([name]) => !SESSION_HEADERS.includes(name.toLowerCase())),
    );
  }
}
