/** The form of one connection: what a provider asks for, what stands in it at first, and the record that comes of it. */
import type {
  AuthOptionJson,
  IntegrationConnectionFieldJson,
  IntegrationJson,
} from "#schema/integrations/integrations_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { cloneDeep, readPath, writePath } from "@/core/services/records";
import { labelOf } from "@/core/fields/fields";
import { providerOf, serviceKey } from "../shared/catalog";
import { integrationFields } from "../shared/fields";
import {
  categoryNames,
  categoryNumber,
  environmentNumber,
  isActiveStatus,
  isConnectedStatus,
  isTestEnvironment,
} from "../shared/integrationEnums";
import {
  AUTHENTICATION,
  authenticationName,
  authenticationNumber,
  OAUTH2,
  oauth2Name,
  oauth2Number,
  type ProviderEntry,
} from "../shared/providerEntry";

/**
 * One way to authenticate, with the blanks filled. Both types are numbers here, whatever form the
 * catalogue used, so they can be compared directly.
 */
interface ConnectOption {
  key: string;
  label: string;
  authenticationType: number;
  oauth2Type: number;
  authUrl: string;
  tokenUrl: string;
  primaryFieldLabel: string;
  secretFieldLabel: string;
  paymentPublicKeyLabel: string;
  secretRequired?: boolean;
  preferred: boolean;
}

/**
 * One extra input of the form. The binding says where its value goes in the record: target is a
 * path, and mirrors are further paths that receive the same value.
 */
interface ConnectField {
  key: string;
  label: string;
  type: "textbox" | "secret" | "combobox" | "url";
  placeholder: string;
  helpText: string;
  required: boolean;
  defaultValue: string;
  options: { label: string; value: string }[];
  binding: { target: string; mirrors: string[] };
}

/**
 * What the user has entered so far. connectionFields is keyed by the key of each ConnectField,
 * which is how buildRecord finds the values again.
 */
interface ConnectValues {
  connectionName: string;
  clientId: string;
  secretId: string;
  publicKey: string;
  certificate: File[];
  privateKey: File[];
  certificatePassword: string;
  connectionFields: Record<string, string>;
  environment: "production" | "sandbox";
}

/**
 * The ending of an option's key is what marks it as the test variant; "card-sandbox" would be one.
 * The starting option, the environment input and the stored environment all depend on it.
 */
const SANDBOX = "-sandbox";
const isSandbox = ({ key }: Pick<ConnectOption, "key">) => key.endsWith(SANDBOX);

/**
 * An option without a key gets one from its position, such as "auth-option-0", so that it can
 * still be selected. That key changes if the order of the catalogue does.
 */
const normaliseOption = (option: AuthOptionJson, index: number): ConnectOption => ({
  key: option.key || `auth-option-${index}`,
  label: option.label || "Autenticação padrão",
  authenticationType: authenticationNumber(option.authenticationType),
  oauth2Type: oauth2Number(option.oauth2Type),
  authUrl: option.authUrl ?? "",
  tokenUrl: option.tokenUrl ?? "",
  primaryFieldLabel: option.primaryFieldLabel ?? "",
  secretFieldLabel: option.secretFieldLabel ?? "",
  paymentPublicKeyLabel: option.paymentPublicKeyLabel ?? "",
  secretRequired: option.secretRequired,
  preferred: option.preferred ?? false,
});

/**
 * A provider that lists options is taken at its word. For any other, a single option with the key
 * "default" is put together from the fields of the provider itself.
 */
export function authOptionsOf(provider: ProviderEntry): ConnectOption[] {
  if (provider.authOptions?.length) return provider.authOptions.map(normaliseOption);
  const { integration, endpoint, primaryFieldLabel, secretFieldLabel, paymentPublicKeyLabel, secretRequired } =
    provider;
  // Supplies the labels and empty defaults; the types and addresses are then set from the
  // provider, or failing that from its integration and endpoint.
  const only = normaliseOption(
    { key: "default", primaryFieldLabel, secretFieldLabel, paymentPublicKeyLabel, secretRequired },
    0,
  );
  return [
    {
      ...only,
      authenticationType: authenticationNumber(provider.authenticationType || integration?.authenticationType),
      oauth2Type: oauth2Number(provider.oauth2Type || integration?.oauth2Type),
      authUrl: provider.authUrl || endpoint?.authUrl || "",
      tokenUrl: provider.tokenUrl || endpoint?.tokenUrl || "",
    },
  ];
}

/**
 * The type may come as a number, a short name or the full enum name, and is trimmed and put in
 * lower case before the lookup. What is not listed becomes a plain text box.
 */
const fieldTypes: Record<string, ConnectField["type"]> = {
  2: "secret",
  secret: "secret",
  integration_connection_field_type_secret: "secret",
  3: "combobox",
  combobox: "combobox",
  integration_connection_field_type_combobox: "combobox",
  4: "url",
  url: "url",
  integration_connection_field_type_url: "url",
};

/**
 * Brings the catalogue's fields into one shape. Paths are trimmed and blank mirrors dropped,
 * because buildRecord writes to each path that is left. A choice without a label shows its value.
 */
export const connectionFieldsOf = ({ connectionFields = [] }: ProviderEntry): ConnectField[] =>
  connectionFields.map((field: IntegrationConnectionFieldJson, index) => ({
    key: field.key?.trim() || `connection-field-${index}`,
    label: field.label || "Campo",
    type:
      fieldTypes[
        String(field.type ?? "")
          .trim()
          .toLowerCase()
      ] ?? "textbox",
    placeholder: field.placeholder ?? "",
    helpText: field.helpText ?? "",
    required: Boolean(field.required),
    defaultValue: field.defaultValue ?? "",
    options: (field.options ?? []).map(({ label = "", value = "" }) => ({ label: label || value, value })),
    binding: {
      target: field.binding?.target?.trim() ?? "",
      mirrors: (field.binding?.mirrors ?? []).map((path) => path.trim()).filter(Boolean),
    },
  }));

/** The option with which the form starts. */
export function startingOption(options: ConnectOption[], connection?: IntegrationJson | null): string {
  // When editing, the option has to match the stored connection in both types. If none does, the
  // choice falls through to the rule for new connections.
  if (connection?.id) {
    const same = options.filter(
      (option) =>
        option.authenticationType === authenticationNumber(connection.authenticationType) &&
        option.oauth2Type === oauth2Number(connection.oauth2Type),
    );
    // Several options can share both types and differ only in environment. For a test connection
    // the one with the sandbox key is taken, otherwise the one without it; if neither exists, the
    // first match will do.
    const isTest = environmentNumber(connection.environment) === 2;
    const found = same.find((option) => isSandbox(option) === isTest) ?? same[0];
    if (found) return found.key;
  }
  // The first option in list order that is a consent by authorization code or is marked preferred.
  // An earlier consent thus wins over a later preferred option. After that comes the first of the
  // list, and an empty key if the list is empty.
  return (
    (options.find(({ oauth2Type, preferred }) => oauth2Type === OAUTH2.AUTHORIZATION_CODE || preferred) ?? options[0])
      ?.key ?? ""
  );
}

/** Older names of what the AI providers keep. */
const olderKeys = (service: string, key: string): string[] => {
  // Applies to these four services only. For "openai" the field "model" is also looked up as
  // "openaiModel" and "defaultModel"; other keys have no older names.
  if (!["openai", "anthropic", "gemini", "moonshot"].includes(service)) return [];
  if (key === "base_url") return [`${service}BaseUrl`, "baseUrl"];
  return key === "model" ? [`${service}Model`, "defaultModel"] : [];
};

/**
 * Finds the first content of a field in this order: the stored value, what its binding points to
 * in the connection, the provider's address for an endpoint binding, and the default of the
 * catalogue.
 */
function initialField(field: ConnectField, provider: ProviderEntry, connection?: IntegrationJson | null): string {
  const stored = connection?.connectionFieldValues ?? {};
  const service = serviceKey(connection?.service || provider.service);
  // The present key goes before the older ones. A blank stored value is skipped, so a field that
  // was saved empty can show its bound value or default again.
  const own = [field.key, ...olderKeys(service, field.key)].map((key) => stored[key]).find(Boolean);
  if (own) return own;
  const { target } = field.binding;
  // Only a binding to exactly one of the two endpoint addresses yields a member. For other targets
  // the match is null, and the empty array leaves member undefined.
  const [, member] = /^endpoint\.(authUrl|tokenUrl)$/.exec(target) ?? [];
  // The connection's own value comes first; the provider is asked only for an address, directly
  // and then in its endpoint.
  const bound =
    (target && readPath(connection, target)) ||
    (member && (provider[member as "authUrl"] || provider.endpoint?.[member as "authUrl"]));
  // A combobox bound to an endpoint accepts only a full http or https address. Anything else, such
  // as a bare word, is passed over and the default is used.
  const isUsable =
    typeof bound === "string" &&
    !(field.type === "combobox" && target.startsWith("endpoint.") && !/^https?:/i.test(bound));
  // A number is turned into text, so 2 gives "2". Zero counts as not set and leads to the default.
  return (isUsable && bound) || (typeof bound === "number" && bound ? String(bound) : "") || field.defaultValue;
}

/** Categories whose providers have a test environment. */
const withEnvironments = new Set(["PAYMENT", "BANKING", "ANTIFRAUD", "FISCAL"]);
/**
 * Compared with the result of serviceKey, so entries have to be written in that form. The set
 * decides whether the certificate input appears.
 */
const withCertificate = new Set([
  "efipay",
  "gerencianet",
  "bb",
  "bradesco",
  "itau",
  "inter",
  "sicredi",
  "sicoob",
  "c6bank",
  "bancocora",
]);
/**
 * These services are asked for a separate key file; each of them is in the certificate set as
 * well.
 */
const withKeyFile = new Set(["inter", "bancocora", "itau"]);

/** Which inputs the form shows. */
export function inputsOf(provider: ProviderEntry, option: ConnectOption | undefined, options: ConnectOption[]) {
  // The service decides about the files, the option about labels and credentials, and the category
  // about the environment.
  const service = serviceKey(provider.service);
  const type = option?.authenticationType;
  // Both types must match: OAuth2 with another grant still has the user type in the credentials.
  const isConsent = type === AUTHENTICATION.OAUTH2 && option?.oauth2Type === OAUTH2.AUTHORIZATION_CODE;
  const isToken = type === AUTHENTICATION.BEARER;
  // The user's own application at the provider, which has to be known there first.
  const ownApp = isConsent && Boolean(option?.primaryFieldLabel);
  // For the texts, the label is also the switch: an empty one hides the input. A bearer option
  // without labels gives "Chave de API" and no secret, while a consent without a primary label
  // shows neither. The environment is asked for only if no option is a sandbox one, since
  // otherwise the option itself decides it.
  return {
    isConsent,
    isToken,
    ownApp,
    clientId:
      !isConsent || ownApp ? option?.primaryFieldLabel || (isToken ? "Chave de API" : "Identificador do cliente") : "",
    secretId: (!isConsent && !isToken) || ownApp ? option?.secretFieldLabel || "Segredo" : "",
    publicKey: option?.paymentPublicKeyLabel ?? "",
    certificate: withCertificate.has(service),
    keyFile: withKeyFile.has(service),
    environment:
      withEnvironments.has(categoryNames[categoryNumber(provider.category)] ?? "") && !options.some(isSandbox),
  };
}

/**
 * Used both as the first name in the form and in buildRecord when the user clears the name.
 */
export const nameFor = ({ name = "" }: ProviderEntry): string => name || "Nova conexão";

/**
 * Fills the form from the stored connection, or from the provider where there is none. Each field
 * gets an entry, even if empty. An environment that does not count as test is shown as production.
 */
export function loadValues(
  provider: ProviderEntry,
  fields: ConnectField[],
  connection?: IntegrationJson | null,
): ConnectValues {
  // What secrets hold never comes back: their fields start empty, and empty keeps what is stored.
  return {
    connectionName: connection?.name || nameFor(provider),
    clientId: connection?.clientId ?? "",
    secretId: "",
    publicKey: connection?.providerInfo?.configPayment?.publicKey ?? "",
    certificate: [],
    privateKey: [],
    certificatePassword: "",
    connectionFields: Object.fromEntries(fields.map((field) => [field.key, initialField(field, provider, connection)])),
    environment: isTestEnvironment(connection?.environment) ? "sandbox" : "production",
  };
}

export interface CertificateState {
  saved: boolean;
  subject: string;
  expiresAt: string;
  expired: boolean;
}

/**
 * The present time is a parameter, so a caller can check against another moment.
 */
export function certificateState(
  {
    certificateSubject: subject = "",
    certificateExpiresAt: end = "",
  }: NonNullable<IntegrationJson["certificateConfig"]> = {},
  now = new Date(),
): CertificateState {
  // Either the subject or the end date is enough to count as saved. A certificate without an end
  // date is not reported as expired, and one that ends exactly now is not yet expired.
  return {
    saved: Boolean(subject || end),
    subject,
    expiresAt: end ? formatDatetime(end, "DD/MM/YYYY") : "",
    expired: Boolean(end) && new Date(end) < now,
  };
}

/**
 * Everything buildRecord needs. Type and addresses come from the option, which should be the one
 * selected in the form.
 */
interface RecordSource {
  provider: ProviderEntry;
  option?: ConnectOption;
  fields: ConnectField[];
  values: ConnectValues;
  /** The connection that is edited; a new one starts from the catalogue alone. */
  base?: IntegrationJson | null;
  /**
   * The wish of the caller; buildRecord follows it only for a connection that already counts as
   * connected.
   */
  activationStatus?: IntegrationJson["activationStatus"];
}

const inputsFor = (provider: ProviderEntry, option?: ConnectOption) =>
  inputsOf(provider, option, provider.authOptions?.length ? authOptionsOf(provider) : []);

/**
 * The part of the source that decides the environment, so the question can be asked without a
 * complete form.
 */
type Choice = Pick<RecordSource, "provider" | "option" | "base"> & { values: Pick<ConnectValues, "environment"> };

function environmentOf({ provider, option, values, base }: Choice): IntegrationJson["environment"] {
  // The option outranks the environment in the values, which may still say production from before
  // the option was selected.
  if (option && isSandbox(option)) return "ENVIRONMENT_TEST";
  if (inputsFor(provider, option).environment)
    return values.environment === "sandbox" ? "ENVIRONMENT_TEST" : "ENVIRONMENT_PRODUCTION";
  // An ordinary option beside a sandbox one means production. If the provider makes no such
  // distinction, the stored environment stays, and a new connection has none.
  return option && provider.authOptions?.some(({ key = "" }) => key.endsWith(SANDBOX))
    ? "ENVIRONMENT_PRODUCTION"
    : base?.environment;
}

/** The form has left the environment of the stored connection, whose keys open nothing in the other one. */
export const isOtherEnvironment = (choice: Choice): boolean =>
  Boolean(choice.base?.id) && isTestEnvironment(environmentOf(choice)) !== isTestEnvironment(choice.base?.environment);

/**
 * Puts the record together in three steps: a deep copy of the stored connection overlaid with the
 * form, then the extra fields with their bound paths, then the token. Later steps overwrite
 * earlier ones, so their order matters.
 */
export function buildRecord(source: RecordSource): IntegrationJson {
  const { provider, option, fields, values, base, activationStatus } = source;
  const service = serviceKey(provider.service);
  const inputs = inputsFor(provider, option);
  const info = base?.providerInfo ?? {};
  const category = categoryNumber(provider.category || provider.providerInfo?.category);
  // After a change of environment the old public key must not be carried along. An empty input
  // then clears it, whereas in the same environment an empty input keeps the stored key.
  const isOther = isOtherEnvironment(source);
  const publicKey = values.publicKey.trim() || (isOther ? "" : info.configPayment?.publicKey);
  // The stored description goes before the provider's. One that is not text is written as JSON,
  // because the record holds a string.
  const description = base?.description ?? provider.description ?? "";
  const environment = environmentOf(source);
  // The spread comes first so that the form wins over the stored values. With a bearer token both
  // credentials are emptied here, as the key goes into tokenInfo below. The requested activation
  // counts only when the stored status, or the provider's without one, is connected; otherwise the
  // record becomes active. An unknown environment is left out so that it does not overwrite the
  // copy.
  const record: IntegrationJson = {
    ...(base ? cloneDeep(base) : {}),
    name: values.connectionName.trim() || nameFor(provider),
    service: base?.service || service,
    logoUrl: provider.logoUrl ?? "",
    description: typeof description === "string" ? description : JSON.stringify(description),
    clientId: inputs.isToken ? "" : values.clientId.trim(),
    secretId: inputs.isToken ? "" : values.secretId.trim(),
    status: "INTEGRATION_STATUS_CONNECTED",
    integrationType: "INTEGRATION_TYPE_COMPANY",
    authenticationType: authenticationName(option?.authenticationType ?? 0),
    oauth2Type: oauth2Name(option?.oauth2Type ?? 0),
    activationStatus:
      isConnectedStatus(base?.status ?? provider.status) && activationStatus
        ? activationStatus
        : "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
    ...(environment && { environment }),
    providerInfo: {
      ...info,
      provider: info.provider ?? providerOf(service),
      category: category ? (`PROVIDER_CATEGORY_${categoryNames[category]}` as never) : info.category,
      ...((publicKey || isOther) && { configPayment: { ...info.configPayment, publicKey } }),
    },
    endpoint: {
      authUrl: option?.authUrl || provider.endpoint?.authUrl || "",
      tokenUrl: option?.tokenUrl || provider.endpoint?.tokenUrl || "",
    },
    // Whatever the form does not show, such as the page behind the account, stays.
    connectionFieldValues: { ...base?.connectionFieldValues },
  };
  // Runs after the record exists because bound paths may point into it. A field bound to
  // "endpoint.authUrl", for instance, replaces the address taken from the option. If two fields
  // share a path, the later one wins.
  for (const { key, type, binding } of fields) {
    const value = (values.connectionFields[key] ?? "").trim();
    // An empty secret means unchanged, so the copied value and the bound paths stay untouched. Any
    // other type writes its empty text, which is how a user clears such a field.
    if (type === "secret" && !value) continue;
    record.connectionFieldValues![key] = value;
    for (const path of [binding.target, ...binding.mirrors].filter(Boolean)) writePath(record, path, value);
  }
  // For a bearer option the client id input holds the API key. An empty one leaves the copied
  // tokenInfo alone, and a new one replaces the token but keeps the other members. Coming after
  // the loop, it also wins over a field bound to the same place.
  const token = values.clientId.trim();
  if (inputs.isToken && token) record.tokenInfo = { ...record.tokenInfo, accessToken: token, tokenType: "Bearer" };
  return record;
}

/**
 * Keyed by the action number of a history entry. detailsOf uses 5 and 6 as the outcomes of a test
 * and 1 to find who made the connection.
 */
const eventLabels: Record<number, string> = {
  1: "Criada",
  2: "Alterada",
  3: "Ativada",
  4: "Inativada",
  5: "Aprovado",
  6: "Falhou",
  7: "Acesso renovado",
};

/** What the panel of a connection tells, without what is not known. */
export function detailsOf(connection: IntegrationJson): { label: string; value: string }[] {
  // Sorts a copy from oldest to newest and leaves the connection's own list in its order. Dates
  // are compared as text, which suits timestamps of one ISO format; entries without a date come
  // first.
  const history = (connection.history ?? []).toSorted((one, other) =>
    String(one.createdAt ?? "").localeCompare(String(other.createdAt ?? "")),
  );
  // Relies on the sorting above: the last entry with action 5 or 6 is the latest test, whether it
  // passed or failed.
  const test = history.findLast(({ action }) => action === 5 || action === 6);
  const time = (value?: string) => (value ? formatDatetime(value, "DD/MM/YYYY HH:mm") : "");
  // Position 1 is production and 2 is the test environment. Any other number gives an empty text,
  // and the row disappears.
  const environment = ["", "Produção", "Homologação"][environmentNumber(connection.environment)] ?? "";
  // The rows are in display order, and unknown values are left as empty texts for the filter at
  // the end. The name behind "Conectada por" is that of the earliest entry with action 1.
  const rows = [
    {
      label: "Situação",
      value: `${labelOf(integrationFields.status, connection.status)}${isActiveStatus(connection.activationStatus) ? "" : " (inativa)"}`,
    },
    { label: "Ambiente", value: environment },
    { label: "Conectada em", value: time(connection.basicFields?.createdAt) },
    { label: "Conectada por", value: history.find(({ action }) => action === 1)?.triggeredByUserName ?? "" },
    { label: "Última alteração", value: time(connection.basicFields?.updatedAt) },
    { label: "Último teste", value: test ? `${eventLabels[test.action!]} em ${time(test.createdAt)}` : "" },
    { label: "Acesso válido até", value: time(connection.tokenInfo?.expiresAt) },
    { label: "Permissões concedidas", value: connection.tokenInfo?.scope ?? "" },
    { label: "Identificador", value: connection.id ?? "" },
  ];
  // Drops rows that are empty or hold just a dash, so the panel shows no label without content.
  return rows.filter(({ value }) => value && value !== "-");
}

/** Why a save that was answered did not connect. */
export const failureOf = ({ history = [] }: IntegrationJson): string =>
  history.at(-1)?.description || "O reteste da conexão falhou. Revise as credenciais e tente novamente.";
