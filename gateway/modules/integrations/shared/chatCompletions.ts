/** Chat completions of a real model, in the format that most AI providers accept. Sends nothing without a typed key. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { catalogEntry } from "../../../../src/modules/integrations/shared/catalog.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { publicWeb } from "../../../core/publicWeb.ts";

export interface ChatPart {
  type: "text" | "image_url" | "input_audio";
  text?: string;
  image_url?: { url: string };
  input_audio?: { data: string; format: string };
}

export interface ChatLine {
  role: "system" | "user" | "assistant";
  content: string | ChatPart[];
}

interface ChatAnswer {
  text: string;
  model: string;
  inputTokens: number;
  outputTokens: number;
}

export interface ChatSettings {
  model?: string;
  temperature?: number;
  maxTokens?: number;
  seconds?: number;
}

/** The connection's address or model, also from fields with former names. */
export function fieldOf(
  { service = "", connectionFieldValues: values = {} }: IntegrationJson,
  field: "base_url" | "model",
): string {
  const older = field === "model" ? [`${service}Model`, "defaultModel"] : [`${service}BaseUrl`, "baseUrl"];
  const usual = catalogEntry(service)?.connectionFields?.find(({ key }) => key === field)?.defaultValue;
  return [field, ...older].map((key) => values[key]?.trim()).find(Boolean) || usual || "";
}

/**
 * Whether the address is a model on this server, as set for the installation. Addresses typed by companies must not reach
 * other local services, whose answers would appear in the connection's history.
 */
const isOwnModel = ({ href }: URL): boolean =>
  (process.env.ORBIVA_LOCAL_AI ?? "")
    .split(/\s+/)
    .filter(Boolean)
    .some((address) => href === `${URL.parse(address)?.href.replace(/\/+$/, "")}/chat/completions`);

function addressOf(integration: IntegrationJson): URL {
  const text = fieldOf(integration, "base_url");
  const url = URL.parse(`${text.replace(/\/+$/, "")}/chat/completions`);
  if (!url || !(url.protocol === "https:" || (url.protocol === "http:" && isOwnModel(url)))) {
    throw invalid("O endereço da IA precisa começar com https://.", "base_url");
  }
  return url;
}

async function post(url: URL, headers: Record<string, string>, body: string, seconds: number) {
  if (!isOwnModel(url)) return publicWeb.post(url.href, headers, Buffer.from(body), { seconds, characters: 2_000_000 });
  const answer = await fetch(url, {
    method: "POST",
    headers,
    body,
    redirect: "error",
    signal: AbortSignal.timeout(seconds * 1000),
  });
  return { status: answer.status, text: (await answer.text()).slice(0, 2_000_000) };
}

interface Body {
  model?: string;
  choices?: { message?: { content?: string }; finish_reason?: string }[];
  usage?: { prompt_tokens?: number; completion_tokens?: number };
  error?: { message?: string } | string;
}

function bodyOf(text: string): Body {
  try {
    return JSON.parse(text) as Body;
  } catch {
    return {};
  }
}

/** Status for a provider that is unavailable, which does not mean that key or address are wrong. */
export const AWAY = 503;

/** The message for a refusal by the provider. */
function refusalOf(status: number, { error }: Body, name: string): Refusal {
  const reason = (typeof error === "string" ? error : error?.message) ?? "";
  const told =
    status === 401 || status === 403
      ? `${name} não aceitou a chave.`
      : status === 402 || /quota|credit|billing|balance/i.test(reason)
        ? `A conta de ${name} está sem crédito.`
        : status === 429
          ? `${name} recebeu pedidos demais. Tente de novo em instantes.`
          : `${name} não conseguiu responder.`;
  const isAway = status === 429 || status >= 500;
  return new Refusal(isAway ? AWAY : 502, "AI_FAILED", [told, reason.slice(0, 300)].filter(Boolean).join(" "));
}

interface Asked {
  model: string;
  messages: ChatLine[];
  temperature?: number;
  max_tokens?: number;
  /** The same limit under the name that newer models use. */
  max_completion_tokens?: number;
}

/** The request without a setting that the model has refused; nothing if it was refused for another reason. */
function withoutRefused(body: Asked, status: number, answer: string): Asked | undefined {
  if (status !== 400) return undefined;
  if (body.max_tokens && answer.includes("max_tokens")) {
    const { max_tokens: most, ...rest } = body;
    return { ...rest, max_completion_tokens: most };
  }
  const { temperature, ...rest } = body;
  return temperature !== undefined && answer.includes("temperature") ? rest : undefined;
}

export async function completeChat(
  integration: IntegrationJson,
  key: string,
  messages: ChatLine[],
  { model, temperature, maxTokens, seconds = 100 }: ChatSettings = {},
): Promise<ChatAnswer> {
  const name = integration.name || "O provedor de IA";
  const body: Asked = {
    model: model || fieldOf(integration, "model"),
    messages,
    ...(temperature !== undefined && { temperature }),
    ...(maxTokens && { max_tokens: maxTokens }),
  };
  const ask = async (question: Asked): Promise<{ status: number; text: string }> => {
    const answer = await post(
      addressOf(integration),
      { "Content-Type": "application/json", Authorization: `Bearer ${key}` },
      JSON.stringify(question),
      seconds,
    );
    const next = withoutRefused(question, answer.status, answer.text);
    return next ? ask(next) : answer;
  };
  let answer: { status: number; text: string };
  try {
    answer = await ask(body);
  } catch (error) {
    if (error instanceof Refusal) throw error;
    throw new Refusal(AWAY, "AI_FAILED", `${name} não respondeu. Confira o endereço e tente de novo.`);
  }
  const read = bodyOf(answer.text);
  const [choice] = read.choices ?? [];
  const text = choice?.message?.content;
  if (answer.status >= 400 || typeof text !== "string") throw refusalOf(answer.status, read, name);
  if (choice.finish_reason === "length" && maxTokens) {
    const told = `A resposta passou do máximo de ${maxTokens} tokens. Aumente o limite da função, ou peça menos de uma vez.`;
    throw new Refusal(502, "AI_FAILED", told);
  }
  return {
    text,
    model: read.model ?? body.model,
    inputTokens: read.usage?.prompt_tokens ?? 0,
    outputTokens: read.usage?.completion_tokens ?? 0,
  };
}
