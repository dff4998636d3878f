import type { AxiosResponse } from "axios";
import { stripErrorPrefix } from "@/core/format/text";
import { type CallFailure, type RefusalCode, wordsOf } from "./refusals";

/** An entry of the server's validation errors. As a text it is its message, so that lists can be joined. */
interface ValidationEntry {
  Message: string;
  [member: string]: unknown;
}

/** The document that a server sends as JSON text in its message. */
interface ValidationDocument {
  Validations: ValidationEntry[];
  [member: string]: unknown;
}

export interface ErrorDetail {
  reason?: string;
  message?: string;
  metadata?: Record<string, string>;
}

/** The error with which every failed call rejects. */
export interface ErrorRecord extends Error {
  message: string;
  /** Empty, "CANCELED", "NO_RESPONSE", or the server's own code. */
  code: string | number;
  /** The call timed out; the server may still complete the work. */
  timeout?: true;
  /** The code in the server's text, such as "PRODUTO_INATIVO". */
  errorCode?: string;
  messageList?: (string | ValidationEntry)[];
  details?: ValidationDocument;
  /** The error body as the server sent it. */
  body?: unknown;
}

interface HttpFailure {
  message?: string;
  code?: string;
  name?: string;
  response?: Pick<AxiosResponse, "data" | "status" | "statusText"> & { headers?: unknown };
}

interface ErrorBody {
  code?: string | number;
  message?: unknown;
  error?: unknown;
  msg?: unknown;
  details?: ErrorDetail[];
}

/** An error with enumerable members only, so that a screen can spread it into the options of a message. */
class ServiceError extends Error implements ErrorRecord {
  override message: string;
  code: string | number = "";

  constructor(message: string) {
    super(message);
    this.message = message;
  }
}

export const errorRecord = (message: string, members: Partial<ErrorRecord> = {}): ErrorRecord =>
  Object.assign(new ServiceError(message), members);

const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
const bodyOf = (response?: { data?: unknown }): ErrorBody =>
  response?.data && typeof response.data === "object" ? (response.data as ErrorBody) : {};
const statusOf = (response: { status?: number; statusText?: string }) =>
  [response.status, response.statusText].filter(Boolean).join(" ").trim();

/** Message for a call without an answer; 0 seconds: the connection failed at once. */
export const noResponseMessage = (seconds: number): string =>
  seconds > 0
    ? `O servidor não respondeu em ${seconds.toLocaleString("pt-BR")} segundos. Confira sua conexão e tente de novo.`
    : "Não foi possível falar com o servidor. Confira sua conexão e tente de novo.";

/** The upper-case code in a text ("PRODUTO_INATIVO"), or an empty text. */
export const errorCodeFromText = (text?: string | null): string =>
  /(?<![\w])[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+(?![\w])/.exec(text ?? "")?.[0] ?? "";

/** Whether the error has this application code, wherever the server put it. */
export function hasErrorCode(error: unknown, code: RefusalCode | CallFailure): boolean {
  const record = (error ?? {}) as Partial<ErrorRecord>;
  if (record.code === code || record.errorCode === code) return true;
  const text = `${record.message ?? ""} ${JSON.stringify(record.body ?? "")}`;
  return text.split(/\W+/).includes(code);
}

const STATUS_TEXT =
  /^(?:(?:http\s*)?\d{3}\s*)?(?:ok|bad request|unauthorized|forbidden|not found|method not allowed|request timeout|conflict|payload too large|unprocessable (?:entity|content)|too many requests|internal(?: server error)?|not implemented|unimplemented|bad gateway|service unavailable|unavailable|gateway time-?out|unknown(?: error)?|error)?[.!]?$/i;

/** Whether a text only repeats an HTTP status, and names no cause. */
export const ehMensagemGenericaDeStatus = (text?: string | null): boolean =>
  STATUS_TEXT.test((text ?? "").trim()) || /^request failed with status code \d+$/i.test((text ?? "").trim());

// Whether a text is a proxy's error page.
const isPage = (text: string) => /^\s*<(?:!doctype|html|head|body)\b/i.test(text);

/** The error text of an answer's body. */
export function mensagemDoCorpoDoErro(response: { data?: unknown; status?: number; statusText?: string }): string {
  if (isText(response.data) && !isPage(response.data)) return response.data;
  const { message, error, msg } = bodyOf(response);
  const text = message || error || msg;
  if (isText(text)) return text;
  const status = statusOf(response);
  return status ? `O servidor respondeu ${status} sem detalhar o erro` : "Falha inesperada no servidor";
}

function validationDocument(message: unknown): ValidationDocument | undefined {
  if (!isText(message) || !message.trimStart().startsWith("{")) return undefined;
  try {
    const document = JSON.parse(message) as ValidationDocument;
    if (!Array.isArray(document.Validations)) return undefined;
    document.Validations = document.Validations.filter((entry) => isText(entry?.Message));
    for (const entry of document.Validations) {
      Object.defineProperty(entry, "toString", { value: () => entry.Message, enumerable: false });
    }
    return document;
  } catch {
    return undefined;
  }
}

function readBody(response: NonNullable<HttpFailure["response"]>, url: string): Partial<ErrorRecord> {
  const body = bodyOf(response);
  const { code, details } = body;
  if (!code || code === "0") return { message: mensagemDoCorpoDoErro(response) };

  const ownText = [body.message, body.error, body.msg].find(isText);
  const reasons = (Array.isArray(details) ? details : [])
    .map((detail) => stripErrorPrefix([detail?.reason, detail?.message, ownText].find(isText)))
    .filter(isText);
  if (reasons.length > 0) return { code, messageList: reasons, message: reasons.join("|") };

  const document = validationDocument(body.message);
  if (document?.Validations.length) {
    const message = document.Validations.map((entry) => entry.Message).join("|");
    return { code, details: document, messageList: document.Validations, message };
  }
  // A document without an entry is as useless as a bare status.
  const message = document ? "" : stripErrorPrefix(ownText);
  const known = { code, ...(document && { details: document }) };
  if (!ehMensagemGenericaDeStatus(message)) return { ...known, message };
  const status = statusOf({ status: response.status, statusText: message || response.statusText });
  return { ...known, message: `O servidor respondeu ${status} em ${url.split("?")[0]} sem detalhar o motivo.` };
}

/** Message if the edge protection answered in place of the server; null otherwise. */
export function cloudflareBlockMessage(response?: { status?: number; headers?: unknown } | null): string | null {
  const headers = new Map(
    Object.entries((response?.headers ?? {}) as Record<string, unknown>).map(([name, value]) => [
      name.toLowerCase(),
      String(value),
    ]),
  );
  const challenged = headers.get("cf-mitigated") === "challenge";
  const blocked =
    headers.get("content-type")?.includes("text/html") &&
    headers.has("cf-ray") &&
    [403, 429].includes(response?.status ?? 0);
  if (challenged) return "A proteção do sistema pediu uma verificação. Recarregue a página e tente de novo.";
  if (!blocked) return null;
  if (response?.status === 429) {
    return "Muitas tentativas seguidas a partir da sua rede. Aguarde alguns minutos e tente de novo.";
  }
  return `A proteção do sistema bloqueou esta operação. Se ela é legítima, informe ao suporte o código ${headers.get("cf-ray")}.`;
}

/** Turns whatever the HTTP client reports into the error record. */
export function toErrorRecord(failure: HttpFailure, url: string, timeout: number): ErrorRecord {
  const text = failure.message ?? "";
  const says = (word: string) => text.toLowerCase().includes(word);
  if (failure.code === "ERR_CANCELED" || failure.name === "CanceledError" || says("cancel")) {
    return errorRecord(text, { code: "CANCELED" });
  }
  if (says("network error")) return errorRecord(noResponseMessage(0), { code: "NO_RESPONSE" });
  if (says("timeout")) return errorRecord(noResponseMessage(timeout / 1000), { code: "NO_RESPONSE", timeout: true });
  const { response } = failure;
  if (!response) return errorRecord(text);
  const record = errorRecord(text, {
    errorCode: errorCodeFromText(mensagemDoCorpoDoErro(response)),
    body: response.data,
    ...readBody(response, url),
  });
  record.message = cloudflareBlockMessage(response) ?? record.message;
  return record;
}

/** All messages of a failed call, for notices that list them. */
export const messageListOf = (failure: unknown): ErrorRecord["messageList"] =>
  (failure as Partial<ErrorRecord> | undefined)?.messageList;

/** The message for any error caught from a call. */
export function getErrorMessage(failure: unknown, fallback = ""): string {
  if (isText(failure)) return failure;
  const { messageList, response, message } = (failure ?? {}) as Partial<ErrorRecord> & HttpFailure;
  const listed = (messageList ?? [])
    .map((entry) => (typeof entry === "string" ? entry : entry?.Message))
    .filter(isText);
  const body = bodyOf(response);
  return [listed.join("\n"), body.message, body.error, body.details?.[0]?.message, message].find(isText) ?? fallback;
}

/** Data that comes with a refusal, such as the token for continuing a sign-in. */
export const factOf = (failure: unknown, name: string): string =>
  bodyOf({ data: (failure as Partial<ErrorRecord> | undefined)?.body }).details?.find(
    ({ metadata }) => metadata?.[name],
  )?.metadata?.[name] ?? "";

/** Whether the server refused for this reason, by its code or, if it sends none, by its words. */
export const isRefusal = (failure: unknown, code: RefusalCode): boolean =>
  hasErrorCode(failure, code) || Boolean(wordsOf[code]?.test(getErrorMessage(failure)));

/** Whether a fiscal authority rejected a document; `code` is the authority's own number. */
export const isRejection = (failure: unknown, code = ""): boolean =>
  getErrorMessage(failure).includes(`Rejeicao ${code}`.trim());

/** Changes the record for a request, and restores it if the request is refused. */
export async function saying<Said extends object, Answer>(
  record: Said,
  changes: Partial<Said>,
  step: () => Promise<Answer>,
): Promise<Answer> {
  const before = Object.fromEntries(Object.keys(changes).map((name) => [name, record[name as keyof Said]]));
  Object.assign(record, changes);
  try {
    return await step();
  } catch (failure) {
    Object.assign(record, before);
    throw failure;
  }
}

/** For a step whose answer may be lost: `read` then finds out the result. The step is never repeated. */
export async function orAsItStands<Answer>(work: () => Promise<Answer>, read: () => Promise<Answer>): Promise<Answer> {
  try {
    return await work();
  } catch (failure) {
    if (!hasErrorCode(failure, "NO_RESPONSE")) throw failure;
    return read();
  }
}

/** Whether the user gave up the work himself: nothing has failed. */
export const hasGoneBack = (failure: unknown): boolean =>
  (failure as Partial<ErrorRecord> | undefined)?.code === "CANCELED";

/** Adds to an error what was being done: `failingAs("Falha ao gerar recibo: ", () => service.imprimirRecibo(id))`. */
export async function failingAs<Answer>(what: string, step: () => Promise<Answer>): Promise<Answer> {
  try {
    return await step();
  } catch (failure) {
    // Who went back himself reads of no error.
    if (hasGoneBack(failure)) throw failure;
    throw errorRecord(what + getErrorMessage(failure, String(failure)));
  }
}

/** Logs a failed call and throws it on; the caller shows it. */
export async function logged<Answer>(what: string, work: Promise<Answer>): Promise<Answer> {
  try {
    return await work;
  } catch (failure) {
    console.error(what, failure);
    throw failure;
  }
}

/**
 * What the first try did, whose answer was lost. The gateway refuses a second one that differs from it, be it only in
 * its time, and says what was done.
 */
export function doneBefore<Answer>(failure: unknown): Answer {
  const answer =
    hasErrorCode(failure, "ALREADY_DONE") && ((failure as ErrorRecord).body as { answer?: Answer } | undefined)?.answer;
  if (!answer) throw failure;
  return answer;
}
