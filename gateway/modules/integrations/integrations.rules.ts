/** The company's connections to outside services. Only this file writes their status, history and certificate data. */
import { X509Certificate } from "node:crypto";
import { IntegrationSchema, IntegrationsService, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { joinChanges } from "../../../src/core/services/bothChanged.ts";
import { hasOwnName, reachedId, withOwnName } from "../../../src/modules/integrations/shared/accountNames.ts";
import { providerCatalog, serviceKey } from "../../../src/modules/integrations/shared/catalog.ts";
import {
  isActiveStatus,
  isTestEnvironment,
  isOperational,
} from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { wholeBesideColleagues } from "../../core/colleagues.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { showOthers } from "../../core/guards.ts";
import { keepReadOnly, newId } from "../../core/records.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { demandUnused } from "../../core/uses.ts";
import { openSigner } from "../settings/shared/certificate.ts";
import { fieldOf } from "./shared/chatCompletions.ts";
import {
  checkConnection,
  checked,
  complete,
  connectionsOf,
  event,
  keepConnection,
  makeUsual,
  tellChange,
  underBothNames,
  withEvent,
  withOwnPhone,
} from "./shared/connections.ts";
import {
  credentialsOf,
  dropCredentials,
  keepCredentials,
  keyOf,
  partCredentials,
  type Credentials,
} from "./shared/credentials.ts";
import { spendReceipt } from "./signIns.ts";

const connections = IntegrationsService.method;

// --- Finding

/** Fields of an account that are public anyway. */
const shownFields =
  /^(whatsapp_phone|(linkedin_?profile_?(id|name)|profile_?image_?url|measurement_?id|pixel_?id|page_?name)$)/i;
const onPages = new Set(["PROVIDER_GOOGLE_ANALYTICS", "PROVIDER_META_PIXEL"]);

// Users without the permission see only names, to choose a connection in forms.
showOthers(IntegrationSchema, {
  permissions: ["sistema.integracao.consulta"],
  members: [
    "id",
    "name",
    "service",
    "channel",
    "logoUrl",
    "status",
    "activationStatus",
    "environment",
    "integrationType",
    "isDefault",
  ],
  parts: {
    // Only these two are passed on. The rest of providerInfo, such as the payment and WhatsApp
    // settings used further down, stays hidden.
    providerInfo: (info) => {
      const { provider, category } = info as JsonObject;
      return { provider, category };
    },
    // Names starting with whatsapp_phone pass whatever follows, while the other patterns must
    // match to the end: page_name is shown, page_name_token is not.
    connectionFieldValues: (values) =>
      Object.fromEntries(Object.entries(values as JsonObject).filter(([name]) => shownFields.test(name))),
    // Ids of analytics are public, since they stand in every page.
    clientId: (id, { providerInfo }) =>
      onPages.has(String((providerInfo as JsonObject | undefined)?.provider)) ? id : undefined,
  },
});

rule(connections.list, ({ filter = {}, ids = [], channels = [], serviceName = [], status }, context) => {
  // The first page has the whole list, some hundred at most, since screens choose among all of them.
  if ((filter.page ?? 1) > 1 || (filter.skip ?? 0) > 0) return { integrationList: [] };
  const { main, conditions, orConditions, orderBy, ids: others = [] } = filter;
  // A search for WhatsApp also finds the official channel. The reverse does not hold: asking for
  // the official one finds only that.
  const wantedChannels = new Set(channels);
  if (wantedChannels.has("CHANNEL_WHATSAPP")) wantedChannels.add("CHANNEL_WHATSAPP_OFFICIAL");
  // Wanted and stored services both go through serviceKey, so spellings that it maps to one key
  // match each other.
  const services = new Set([...serviceName, ...(filter.service ? [filter.service] : [])].map(serviceKey));
  // The single status field may carry the unspecified value, which means no filter. Inside
  // filter.status the same value does filter, and finds connections that have no status.
  const states = new Set([
    ...(filter.status ?? []),
    ...(status && status !== "INTEGRATION_STATUS_UNSPECIFIED" ? [status] : []),
  ]);
  // An empty set restricts nothing. Several values within one criterion are alternatives, but all
  // criteria must hold: two channels and one status find connections on either channel with that
  // status.
  const isWanted = (one: IntegrationJson) =>
    (wantedChannels.size === 0 || wantedChannels.has(one.channel!)) &&
    (services.size === 0 || services.has(serviceKey(one.service))) &&
    (states.size === 0 || states.has(one.status ?? "INTEGRATION_STATUS_UNSPECIFIED")) &&
    (!filter.name || one.name?.toLowerCase().includes(filter.name.trim().toLowerCase()));
  // The records layer applies the general conditions and the ids from both places; the criteria
  // above are then applied in memory.
  const found = context
    .records(IntegrationSchema)
    .list({ main, conditions, orConditions, orderBy, ids: [...ids, ...others] });
  return { integrationList: found.filter(isWanted) };
});

rule(connections.get, ({ id, service }, context) => {
  if (id) return { integration: context.records(IntegrationSchema).get(id) };
  // Without an id, the default connection of the service is wanted. Sorting puts it first, true
  // counting 1 and false or missing 0; with no default, the order from connectionsOf stands and
  // its first one is returned.
  const [integration] = connectionsOf(context, service).sort(
    (one, other) => Number(other.isDefault ?? false) - Number(one.isDefault ?? false),
  );
  if (!integration) throw notFound("Integração não encontrada");
  return { integration };
});

rule(connections.listAvailable, () => ({ integrations: providerCatalog }));

// --- Writing

/** Reads owner and expiry from the certificate. */
function withCertificate(
  integration: IntegrationJson,
  { certificate, certificatePassword = "" }: Credentials,
): IntegrationJson {
  // No certificate among the credentials leaves the facts as they are, including any owner and
  // expiry already recorded.
  if (!certificate) return integration;
  const file = Buffer.from(certificate, "base64");
  // The file is either PEM text or a binary container that needs the password. Reading it as
  // latin1 turns each byte into one character, so the search works on binary content too.
  const isText = file.toString("latin1").includes("-----BEGIN CERTIFICATE-----");
  let read: X509Certificate;
  try {
    read = isText ? new X509Certificate(file) : openSigner(file, certificatePassword).certificate;
  } catch (error) {
    // A parser error on PEM text says little to a user, so it is replaced by a message tied to the
    // field. Errors from openSigner are passed on as they are.
    throw isText ? invalid("O arquivo não é um certificado válido.", "certificateConfig.certificate") : error;
  }
  // Node gives the subject as one attribute per line, so the match ends at the line break: "C=BR",
  // "CN=Loja Sol" gives "Loja Sol". Without a CN the whole subject is used.
  const subject = /CN=([^\n]+)/.exec(read.subject)?.[1] ?? read.subject;
  return {
    ...integration,
    certificateConfig: {
      ...integration.certificateConfig,
      certificateSubject: subject,
      certificateExpiresAt: new Date(read.validTo).toISOString(),
    },
  };
}

/** Refuses a second connection to one page or profile: posts would stand there twice. */
function demandOther(context: Context, facts: IntegrationJson, before: IntegrationJson = {}): void {
  const reached = reachedId(facts);
  // Nothing to compare when the facts reach no page or profile, or still the same one as before.
  // An update that leaves the account alone is therefore not refused for an old duplicate.
  if (!reached || reached === reachedId(before)) return;
  // The connection being updated is left out of the search by its id, or it would find itself.
  const known = connectionsOf(context, facts.service).find((one) => one.id !== before.id && reachedId(one) === reached);
  if (!known) return;
  // The advice to open the other connection is given only when that one is not working, since
  // signing in there is then what helps.
  const remedy = isOperational(known) ? "" : " Abra essa conexão e entre por ela.";
  throw invalid(`Esta conta já está na conexão "${known.name}".${remedy}`, "connectionFieldValues");
}

/**
 * Only the names of the secrets go into the record, sorted so that the order in which they were
 * entered makes no difference.
 */
const secretNames = (credentials: Credentials) => Object.keys(credentials).sort();

rule(connections.create, async ({ integration = {} }, context) => {
  // Secrets are parted from the facts at the start. From here on the record carries only facts,
  // and the secrets travel beside it until keepCredentials stores them.
  const parted = partCredentials(
    complete(keepReadOnly(IntegrationSchema, integration as JsonObject, undefined) as IntegrationJson),
  );
  const { facts, credentials } = spendReceipt(context, parted.integration, parted.brought);
  const whole = withCertificate(withOwnPhone(underBothNames(facts)), credentials);
  // The provider is asked before the transaction opens, because the transaction's callback is
  // synchronous and can't wait for an answer.
  const check = await checkConnection(context, whole, credentials);
  return context.transaction(() => {
    // Compared by identity, not content: a different object means that spendReceipt put other
    // credentials in place of those typed. Only then is the account checked against the other
    // connections.
    if (credentials !== parted.brought) demandOther(context, whole);
    const now = new Date().toISOString();
    const { name } = context.user;
    // The first connection becomes the default, unless another one works.
    const isFirst = !connectionsOf(context, whole.service).some((one) => one.isDefault || isOperational(one));
    // createdBy and updatedBy are set here from the signed-in user, and both dates are the same
    // moment, so a new connection reads as not yet changed.
    const made = withEvent(
      context,
      {
        ...whole,
        isDefault: whole.isDefault || isFirst,
        savedSecrets: secretNames(credentials),
        basicFields: { createdAt: now, updatedAt: now, createdBy: name, updatedBy: name },
      },
      event.made,
      "Integração criada",
    );
    // The record has to be created first, since the credentials are stored under its id. The
    // result of the check, good or bad, is written into it; a connection whose test fails is still
    // created unless checked throws.
    const stored = context.records(IntegrationSchema).create(checked(context, made, check));
    keepCredentials(context, stored.id!, credentials);
    if (stored.isDefault) makeUsual(context, stored);
    return { integration: stored };
  });
});

/** The addresses to which the key is sent. If they change, the key must be typed again, or somebody else would get it. */
const addressesOf = (integration: IntegrationJson): string =>
  [fieldOf(integration, "base_url"), ...["host", "api_url"].map((name) => integration.connectionFieldValues?.[name])]
    .map((address) => address ?? "")
    .join(" ");

function demandKeyForNewAddress(
  before: IntegrationJson,
  after: IntegrationJson,
  kept: Credentials,
  brought: Credentials,
): void {
  // The stored service is used for both sides, as the update itself does, so a different service
  // in the request can't look like a moved address.
  const isMoved = addressesOf(before) !== addressesOf({ ...after, service: before.service });
  // Refused only if a key is held and none came along. Host a changed to b with a stored secretId
  // and nothing typed is refused; with a new accessToken it passes, and so does a connection that
  // holds no key.
  const isHeld = Boolean(kept.accessToken || kept.secretId);
  if (isMoved && isHeld && !brought.accessToken && !brought.secretId) {
    throw invalid(
      "O endereço do provedor mudou. Digite a chave de novo, para que a antiga não vá para outro lugar.",
      "secretId",
    );
  }
}

/** Refuses a change between test and real environment without a new key: real payments would fail, or tests charge people. */
function demandKeyOfEnvironment(
  before: IntegrationJson,
  after: IntegrationJson,
  kept: Credentials,
  brought: Credentials,
): void {
  // Only a switch between test and real matters; two values on the same side need no new key.
  if (isTestEnvironment(before.environment) === isTestEnvironment(after.environment)) return;
  if (keyOf(kept) && !keyOf(brought))
    throw invalid("Cada ambiente tem a sua chave. Digite a do ambiente escolhido.", "secretId");
  // The public key is not a secret and so lives in the facts. If one was stored and the update
  // leaves it the same, it still belongs to the old environment. With none stored before, none is
  // demanded.
  const [old, own] = [before, after].map(({ providerInfo }) => providerInfo?.configPayment?.publicKey);
  if (old && own === old)
    throw invalid("Cada ambiente tem a sua chave pública. Digite a do ambiente escolhido.", "publicKey");
}

function checkPacing({ providerInfo }: IntegrationJson): void {
  // A missing maximum counts as 0 and sets no limit: 30 and 0 passes, 30 and 30 passes, 30 and 10
  // is refused.
  const { sendDelayMinSeconds: least = 0, sendDelayMaxSeconds: most = 0 } = providerInfo?.configWhatsapp ?? {};
  if (most && least > most)
    throw invalid(
      "O intervalo mínimo entre os envios é maior que o máximo.",
      "providerInfo.configWhatsapp.sendDelayMinSeconds",
    );
}

/** Fields whose change does not affect the connection, so that it need not be tested again. */
const quiet = /^(name|description|activation_status|is_default|webhooks|channel|provider_info\.config_whatsapp)\b/;

rule(connections.update, async ({ id = "", integration, updateMask }, context) => {
  if (!integration) throw invalid("A chamada não traz a integração.", "integration");
  // An empty mask means that the whole record was sent, which below changes both how it is merged
  // and whether it is tested.
  const named = updateMask?.paths ?? [];
  const isUpload = named.some((path) => /^certificate_config\.(certificate|private_key)$/.test(path));
  // A new certificate file replaces password and type too.
  const paths = isUpload
    ? [...named, "certificate_config.certificate_password", "certificate_config.certificate_type"]
    : named;
  const records = context.records(IntegrationSchema);
  // Merge into the stored record after the provider has answered, since others may have saved meanwhile.
  const merge = () => {
    // Read anew on each call of merge, so the second call sees what was saved while the provider
    // was answering.
    const before = records.get(id);
    // A whole record also brings what colleagues have changed since the page read it, such as the default account.
    const sent = paths.length
      ? integration
      : wholeBesideColleagues(context, IntegrationSchema, { ...(integration as JsonObject), id });
    // Secrets typed into the form arrive within the integration and are taken out here, before
    // anything is stored as a fact.
    const { integration: facts, brought } = partCredentials(changed(IntegrationSchema, before, sent, { paths }));
    const received = spendReceipt(context, facts, brought);
    // The same identity comparison as on creation: only credentials that came through a receipt
    // can point the connection at another account.
    if (received.credentials !== brought) demandOther(context, received.facts, before);
    const kept = credentialsOf(context, id);
    // Both demands compare with the credentials held now, so they must come before old and new
    // ones are merged; afterwards an old key could not be told from a typed one.
    demandKeyForNewAddress(before, received.facts, kept, received.credentials);
    demandKeyOfEnvironment(before, received.facts, kept, received.credentials);
    // New secrets replace those of the same name and the others stay: a held certificate and
    // token, with a new token brought, give the old certificate and the new token.
    const credentials = { ...kept, ...received.credentials };
    // A name that came with another page chosen at the provider was not typed by the user.
    const isRenamed = received.facts.name !== before.name && hasOwnName(received.facts);
    // The service is taken from the stored record, so an update can't turn a connection into one
    // for another service.
    const after = complete(
      withOwnPhone(underBothNames({ ...received.facts, service: before.service }, before), before),
    );
    checkPacing(after);
    // Only a newly brought certificate is read again. It gets the merged credentials, so a
    // password sent earlier is still at hand when none comes with the file.
    const whole = received.credentials.certificate ? withCertificate(after, credentials) : after;
    return {
      before,
      credentials,
      after: isRenamed ? withOwnName(whole) : whole,
      isNewKey: Object.keys(received.credentials).length > 0,
    };
  };
  // The first merge gives the provider something to test and makes faulty input fail before the
  // provider is asked. Its record is not what gets stored.
  const first = merge();
  // One path outside the quiet ones is enough for a test: name with webhooks needs none, name with
  // environment does. A new key or a whole record is tested in any case.
  const isTested = first.isNewKey || paths.length === 0 || paths.some((path) => !quiet.test(path));
  const check = isTested ? await checkConnection(context, first.after, first.credentials) : undefined;
  return context.transaction(() => {
    // Merging again repeats each demand against the current record and gives the version that is
    // stored. Storing the first one would undo what colleagues saved during the wait.
    const { before, after, credentials, isNewKey } = merge();
    const wasOn = isActiveStatus(before.activationStatus);
    const isOn = isActiveStatus(after.activationStatus);
    // The history names the switch only when activation really flips: off to on gives "ativada",
    // on to off "inativada", and the same state on both sides "alterada", whatever else changed.
    const [action, text] =
      wasOn === isOn
        ? [event.changed, "Integração alterada"]
        : isOn
          ? [event.on, "Integração ativada"]
          : [event.off, "Integração inativada"];
    const told = withEvent(context, { ...after, savedSecrets: secretNames(credentials) }, action, text);
    // Without a test the status is left as it was, so renaming a disconnected connection does not
    // make it look connected.
    const stored = keepConnection(context, check ? checked(context, told, check) : told);
    // Skipped when no secret came, so the stored ones are not rewritten by an update of other
    // fields.
    if (isNewKey) keepCredentials(context, id, credentials);
    // Runs only when the connection becomes the default with this update, not each time the
    // default one is saved.
    if (stored.isDefault && !before.isDefault) makeUsual(context, stored);
    tellChange(context, before, stored);
    return { integration: stored };
  });
});

rule(connections.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const records = context.records(IntegrationSchema);
    // By a colleague, or in a call whose answer was lost: that is what is asked for.
    const isDone = !records.find(id) && Boolean(context.store.get(IntegrationSchema.typeName, context.orgId, id));
    // The connection is no longer found but its row is still stored, so it was deleted softly
    // before and the repeated call just succeeds. An id with no row at all is not done and goes on
    // to the get below.
    if (isDone && !hard) return { id };
    const gone = records.get(id);
    // Must come before the key is dropped: a connection still in use is refused while it is
    // intact.
    demandUnused(context, IntegrationSchema, id);
    // Delete the key too; a restored connection has to be connected again.
    records.update(
      id,
      { ...gone, status: "INTEGRATION_STATUS_DISCONNECTED", isDefault: false, savedSecrets: [] },
      { version: false },
    );
    dropCredentials(context, id);
    records.delete(id, hard);
    // Looked up after the delete, or the connection just removed could be chosen as its own
    // successor. If it was not the default, the list stays empty and nothing else changes.
    const others = gone.isDefault ? connectionsOf(context, gone.service) : [];
    // The next default: a working connection, if there is one.
    const next = others.find(({ status }) => status === "INTEGRATION_STATUS_CONNECTED") ?? others[0];
    // When no connection of the service is left, there is no next one and the service goes without
    // a default.
    if (next) keepConnection(context, { ...next, isDefault: true });
    return { id };
  }),
);

// --- At the provider

async function test(context: Context, id: string) {
  const records = context.records(IntegrationSchema);
  // The provider is asked with the stored record and key, outside the transaction. The record is
  // then read again inside it, so that the result is laid over the current version and not over
  // the one from before the wait.
  const check = await checkConnection(context, records.get(id), credentialsOf(context, id));
  const integration = context.transaction(() =>
    records.update(id, checked(context, records.get(id), check), { version: false }),
  );
  return { check, integration };
}

rule(connections.testConnection, async ({ integrationId = "" }, context) => {
  const { check } = await test(context, integrationId);
  // A failed check is an answer here, not an error: success is false and the message tells why.
  // The new status has been stored by then.
  return {
    success: check.status === "INTEGRATION_STATUS_CONNECTED",
    message: check.message,
    responseTimeMs: String(check.milliseconds),
  };
});

rule(connections.refreshToken, async ({ id = "" }, context) => {
  const { check, integration } = await test(context, id);
  // Unlike the plain test, a failed check ends in an error. What it found is kept all the same,
  // since test has already finished its own transaction.
  if (check.status !== "INTEGRATION_STATUS_CONNECTED") throw invalid(check.message);
  // Sixty days from now: 60 × 24 hours of 3,600,000 ms, which is 5,184,000,000 ms.
  const expiresAt = new Date(Date.now() + 60 * 24 * 3_600_000).toISOString();
  const renewedOne = withEvent(
    context,
    { ...integration, tokenInfo: { ...integration.tokenInfo, expiresAt } },
    event.renewed,
    "Acesso renovado",
  );
  return { integration: keepConnection(context, renewedOne) };
});

rule(connections.exportCertificateChain, ({ integrationId = "" }, context) => {
  // The file comes from the stored credentials, since the record itself holds only the owner and
  // expiry read from it.
  const { certificate, certificatePassword = "" } = credentialsOf(context, integrationId);
  if (!certificate) throw notFound("Esta integração não tem certificado.");
  const file = Buffer.from(certificate, "base64");
  const read = file.toString("latin1").includes("-----BEGIN CERTIFICATE-----")
    ? new X509Certificate(file)
    : openSigner(file, certificatePassword).certificate;
  const name = /CN=([^\n]+)/.exec(read.subject)?.[1] ?? "Certificado";
  // Only the public certificate goes out, as PEM text; the private key and the password stay
  // behind. One certificate is a complete chain only if it was issued by itself, so one from an
  // authority gives complete as false.
  return {
    certificates: [{ name, subject: read.subject, pem: read.toString() }],
    complete: read.issuer === read.subject,
  };
});

rule(connections.syncWebhooks, ({ id = "", webhooks = [], read = [] }, context) => {
  const stored = context.records(IntegrationSchema).get(id);
  const isOpen = stored.status === "INTEGRATION_STATUS_CONNECTED";
  const now = new Date().toISOString();
  // Keep what colleagues have changed since the page was opened.
  const registered = joinChanges(read, webhooks, stored.webhooks ?? []).map((hook) => {
    // Active needs a connected integration and an https address with a dot in its host, so plain
    // http, a bare localhost or a missing address gives an error status. The address itself is not
    // called.
    const isRight = isOpen && /^https:\/\/[^/\s]+\.[^/\s]+/i.test(hook.url ?? "");
    // A known webhook keeps its id and creation date, and a new one receives both here. updatedAt
    // is set on each of them at every sync, changed or not.
    return {
      ...hook,
      id: hook.id || newId(),
      status: isRight ? ("WEBHOOK_STATUS_ACTIVE" as const) : ("WEBHOOK_STATUS_ERROR" as const),
      createdAt: hook.createdAt ?? now,
      updatedAt: now,
    };
  });
  const integration = keepConnection(context, { ...stored, webhooks: registered });
  // The two counts add up to the number of webhooks. On a connection that is not connected, three
  // webhooks give 0 synced and 3 failed, though all three are stored.
  const syncedCount = registered.filter(({ status }) => status === "WEBHOOK_STATUS_ACTIVE").length;
  const failedCount = registered.length - syncedCount;
  return { integration, webhooks: integration.webhooks, syncedCount, failedCount };
});
