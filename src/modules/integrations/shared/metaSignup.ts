/** Meta's guided connection of WhatsApp Business: its script, its settings, and what it leaves in a connection. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { errorRecord } from "@/core/services/errors";

/**
 * Only the part of Meta's SDK that is used here, so a test can pass a small object in its place.
 */
interface MetaSdk {
  init(options: { appId: string; version: string; cookie: boolean; xfbml: boolean }): void;
  login(done: (answer: { authResponse?: { code?: string } }) => void, options: object): void;
}

interface MetaWindow extends Window {
  FB?: MetaSdk;
  fbAsyncInit?: () => void;
}

const SCRIPT_ID = "facebook-jssdk";
const SCRIPT_URL = "https://connect.facebook.net/pt_BR/sdk.js";
const notLoaded = "Não foi possível carregar a Meta SDK.";
const notReady = "A Meta SDK foi carregada, mas o objeto FB não ficou disponível.";

/**
 * The load that is under way, shared by all callers; undefined when none is running.
 */
let attempt: Promise<void> | undefined;

/**
 * Settles when the SDK can be used or its loading has failed. It adds the script only if no
 * element with this id is in the page yet.
 */
function load(page: MetaWindow): Promise<void> {
  return new Promise((resolve, reject) => {
    // The script having run is not enough: `login` must be there, or the promise is rejected with
    // its own message.
    const finish = () => (page.FB?.login ? resolve() : reject(errorRecord(notReady)));
    const fail = () => reject(errorRecord(notLoaded));
    const present = document.getElementById(SCRIPT_ID);
    if (present) {
      present.addEventListener("load", finish);
      present.addEventListener("error", fail);
      return;
    }
    // A hook set by other code is kept and called first, so that it doesn't lose its start signal.
    const earlier = page.fbAsyncInit;
    // Set before the script is added, because the SDK calls this hook by itself once it has
    // loaded.
    page.fbAsyncInit = () => {
      earlier?.();
      finish();
    };
    const script = Object.assign(document.createElement("script"), {
      id: SCRIPT_ID,
      src: SCRIPT_URL,
      async: true,
      defer: true,
    });
    script.addEventListener("error", () => {
      // Remove the script, so that a retry loads it anew.
      script.remove();
      fail();
    });
    document.head.append(script);
  });
}

export async function carregaMetaSdk(appId: string, version: string): Promise<MetaSdk> {
  if (typeof window === "undefined")
    throw errorRecord("A janela do navegador não está disponível para iniciar a Meta SDK.");
  const page = window as MetaWindow;
  if (!page.FB?.login) {
    // Calls made at the same time wait for one load. It is cleared after success and failure
    // alike: after a success `FB` is found above, and after a failure the next call starts anew.
    attempt ??= load(page).finally(() => (attempt = undefined));
    await attempt;
  }
  // Runs on every call, even if the SDK was there already, so the app and version of this call
  // apply.
  page.FB!.init({ appId, version, cookie: true, xfbml: false });
  return page.FB!;
}

type Answer = Record<string, unknown> | null | undefined;

/**
 * The first value that isn't blank, trimmed: `textOf("  ", 15)` gives "15". The number 0 counts as
 * "0"; objects, booleans and null count as blank.
 */
const textOf = (...values: unknown[]): string =>
  values
    .map((value) => (typeof value === "string" || typeof value === "number" ? String(value).trim() : ""))
    .find(Boolean) ?? "";

interface EmbeddedSignupConfig {
  appId: string;
  configId: string;
  apiVersion: string;
  configured: boolean;
  message: string;
}

/**
 * Accepts both spellings of the keys, with the camel case one first. Null gives empty texts, the
 * default version and `configured` false.
 */
export function normalizaConfigEmbeddedSignup(config?: object | null): EmbeddedSignupConfig {
  const { appId, app_id, configId, config_id, apiVersion, api_version, configured, message } = (config ??
    {}) as NonNullable<Answer>;
  return {
    appId: textOf(appId, app_id),
    configId: textOf(configId, config_id),
    apiVersion: textOf(apiVersion, api_version) || "v22.0",
    configured: Boolean(configured),
    message: textOf(message),
  };
}

interface EmbeddedSignupResult {
  tokenInfo: { accessToken: string; tokenType: string; expiresIn: number };
  phoneNumberId: string;
  businessAccountId: string;
  businessId: string;
}

/**
 * Reads the data of Meta's message as well as the result applied to a connection, hence the many
 * spellings. The token may lie in `tokenInfo` or directly in the answer. What is missing becomes
 * an empty text, "Bearer" or 0 seconds.
 */
function normalizaResultadoEmbeddedSignup(result?: object | null): EmbeddedSignupResult {
  const answer = (result ?? {}) as NonNullable<Answer>;
  const token = (answer.tokenInfo ?? {}) as NonNullable<Answer>;
  return {
    tokenInfo: {
      accessToken: textOf(token.accessToken, token.access_token, answer.accessToken),
      tokenType: textOf(token.tokenType, token.token_type, answer.tokenType) || "Bearer",
      expiresIn: Number(token.expiresIn ?? token.expires_in) || 0,
    },
    phoneNumberId: textOf(answer.phoneNumberId, answer.phone_number_id),
    businessAccountId: textOf(answer.businessAccountId, answer.business_account_id, answer.wabaId, answer.waba_id),
    businessId: textOf(answer.businessId, answer.business_id),
  };
}

interface SignupMessage {
  type?: string;
  event?: string;
  data?: Answer;
}

/** Meta's page tells which number was connected in a message to the window; anybody else may send messages there too. */
function reported({ origin, data }: MessageEvent): SignupMessage | undefined {
  // The host must be facebook.com itself or end in ".facebook.com", over https and without a port.
  // The anchors at both ends matter: without them a longer name that contains it would pass.
  if (!/^https:\/\/([\w-]+\.)*facebook\.com$/.test(origin) || typeof data !== "string") return undefined;
  try {
    const message = JSON.parse(data) as SignupMessage | null;
    return message?.type === "WA_EMBEDDED_SIGNUP" ? message : undefined;
  } catch {
    // Text from other senders need not be JSON; it is ignored like any other foreign message.
    return undefined;
  }
}

/** Meta's window: the code for the token, and the number that was connected there. The code is empty when he gave up. */
export async function runEmbeddedSignup(
  sdk: MetaSdk,
  configId: string,
): Promise<{ code: string; phoneNumberId: string; businessAccountId: string; businessId: string }> {
  let found: Answer;
  const listen = (event: MessageEvent) => {
    const message = reported(event);
    // Any event whose name begins with "FINISH" counts, and the last one wins. Other events leave
    // `found` as it was.
    if (message?.event?.startsWith("FINISH")) found = message.data;
  };
  // Listens before the window opens, so that no report is missed.
  window.addEventListener("message", listen);
  try {
    const code = await new Promise<string>((resolve) =>
      sdk.login(({ authResponse }) => resolve(authResponse?.code ?? ""), {
        config_id: configId,
        response_type: "code",
        override_default_response_type: true,
        extras: { setup: {}, sessionInfoVersion: "3" },
      }),
    );
    // Read only once the login has answered, so the report has to come before that. Without one
    // the three ids are empty.
    const { phoneNumberId, businessAccountId, businessId } = normalizaResultadoEmbeddedSignup(found);
    return { code, phoneNumberId, businessAccountId, businessId };
  } finally {
    // Also runs when `login` throws, so no listener is left behind for the next attempt.
    window.removeEventListener("message", listen);
  }
}

/** Writes what the connection has brought into its record. */
export function aplicaResultadoEmbeddedSignup(integration: IntegrationJson, result?: object | null): void {
  if (!integration || typeof integration !== "object") return;
  const { tokenInfo, phoneNumberId, businessAccountId, businessId } = normalizaResultadoEmbeddedSignup(result);
  const { providerInfo } = integration;
  // New objects are built around the old settings, so the other settings of the provider and of
  // WhatsApp stay.
  integration.providerInfo = {
    ...providerInfo,
    configWhatsapp: { ...providerInfo?.configWhatsapp, phoneNumberId, businessAccountId },
  };
  // Both ids are stored under both spellings. `business_id` is written only when there is one, so
  // an earlier value isn't emptied.
  integration.connectionFieldValues = {
    ...integration.connectionFieldValues,
    phone_number_id: phoneNumberId,
    business_account_id: businessAccountId,
    phoneNumberId,
    businessAccountId,
    ...(businessId && { business_id: businessId }),
  };
  integration.tokenInfo = { ...integration.tokenInfo, ...tokenInfo };
  // The access token also serves as `clientId`; without a new token the old one stays.
  if (tokenInfo.accessToken) integration.clientId = tokenInfo.accessToken;
  integration.secretId = "";
}
