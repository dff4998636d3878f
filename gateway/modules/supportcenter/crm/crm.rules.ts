/*
 * Answers the support center's requests to a CRM: its settings, a test of the connection, linking
 * contacts, and sending activities, tasks and deals made from a case. Lookups go through ask and
 * need the answer at once, while contacts, activities, tasks and deals go through submit, which
 * reports whether they were queued. The stored config is the shared state: it decides the
 * provider, what that provider can do, the owner of new entries and the default pipeline. Rules
 * that change something for a case end by returning its fresh CRM context.
 */
import { CrmService, type CrmConfigJson, type CrmProviderJson } from "#schema/supportcenter/crm/crm_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { formatDatetime } from "../../../../src/core/format/dates.ts";
import { readNumber } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { NoAnswer } from "../../../core/counterparts.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { rule } from "../../../core/rules.ts";
import { getCase, messagesOf, numberText } from "../cases.ts";
import {
  ask,
  contextOf,
  drain,
  isLinked,
  keepConfig,
  keepLink,
  nameOf,
  refuseLink,
  storedConfig,
  submit,
  testWebhook,
  WEBHOOK,
  workingConnections,
} from "./handOff.ts";
import { endingOf } from "./endings.ts";
import { offerIn } from "./offers.ts";
import { capabilitiesOf } from "./playedCrm.ts";

const { method } = CrmService;
const PROVIDERS = ["pipedrive", "hubspot", "rdcrm", "salesforce", "rdstation"];

/**
 * Connections are cut down to id and name, so the rest of the integration's record doesn't reach
 * the page. A CRM without a working connection stays in the list, with the reason why it can't be
 * chosen.
 */
const providers = (context: Context): CrmProviderJson[] => [
  ...PROVIDERS.map((provider): CrmProviderJson => {
    const connections = workingConnections(context, provider).map(({ id, name }) => ({ id, name }));
    const available = connections.length > 0;
    return {
      provider,
      name: nameOf(provider),
      available,
      unavailableReason: available
        ? ""
        : `Nenhuma conta de ${nameOf(provider)} está conectada. Conecte uma em Integrações.`,
      connections,
    };
  }),
  { provider: WEBHOOK, name: nameOf(WEBHOOK), available: true, connections: [] },
];

rule(method.getConfig, (_, context) => ({ config: storedConfig(context), providers: providers(context) }));

function check(context: Context, config: CrmConfigJson): void {
  const { provider = "", integrationId = "", webhookUrl = "" } = config;
  // An empty provider passes, so the choice of a CRM can be taken back.
  if (!provider) return;
  if (provider === WEBHOOK) {
    if (!/^https:\/\/[^\s/]+\.[^\s/]+/i.test(webhookUrl))
      throw invalid("Informe um endereço que comece com https://", "config.webhookUrl");
  } else if (!PROVIDERS.includes(provider)) throw invalid("Escolha um CRM da lista.", "config.provider");
  else if (!workingConnections(context, provider).some(({ id }) => id === integrationId))
    throw invalid(`Escolha uma conta de ${nameOf(provider)} que esteja conectada.`, "config.integrationId");
}

rule(method.updateConfig, ({ config = {} }, context) => {
  // The check comes first, so a refused config is not stored.
  check(context, config);
  return { config: keepConfig(context, config) };
});

/**
 * Turns expected failures into text for the user. Other errors are thrown on, so that a
 * programming error doesn't pass for a failed connection.
 */
const failureText = (error: unknown): string => {
  if (error instanceof NoAnswer || error instanceof Refusal) return error.message;
  throw error;
};

rule(method.testConnection, async ({ config = {} }, context) => {
  try {
    // Inside the try, so that a config refused by the check is handled like a CRM that fails to
    // answer.
    check(context, config);
    if (config.provider === WEBHOOK) await testWebhook(context, config);
    else await ask(context, "catalog");
  } catch (error) {
    return { ok: false, message: failureText(error) };
  }
  // Send the waiting actions only if the tested CRM is the one in use.
  const stored = storedConfig(context);
  const isInUse =
    stored.provider === config.provider &&
    stored.integrationId === config.integrationId &&
    stored.webhookUrl === config.webhookUrl;
  return { ok: true, message: "", pendingSent: isInUse ? await drain(context) : 0 };
});

rule(method.getCatalog, async (_, context) => {
  const config = storedConfig(context);
  const capabilities = capabilitiesOf(config.provider);
  // Without a linked CRM, or with a webhook, no catalog is requested; the page still learns the
  // capabilities.
  if (!isLinked(context, config) || config.provider === WEBHOOK) return { pipelines: [], users: [], capabilities };
  try {
    const { catalog } = await ask(context, "catalog");
    // The empty list comes last to override pipelines that the CRM may have sent although its
    // capabilities exclude them.
    return { ...catalog, capabilities, ...(!capabilities.pipelines && { pipelines: [] }) };
  } catch (error) {
    throw invalid(failureText(error));
  }
});

rule(method.getContext, async ({ caseId }, context) => ({
  context: await contextOf(context, getCase(context, caseId)),
}));

rule(method.linkContact, async ({ caseId, contactId = "" }, context) => {
  const item = getCase(context, caseId);
  // An id links the case to that contact after the CRM has confirmed that it exists; an empty id
  // records that the link is refused.
  if (contactId) {
    const { found = [] } = await ask(context, "find", { id: contactId }).catch((error: unknown) => {
      throw invalid(failureText(error));
    });
    if (!found[0]) throw invalid("Este contato não existe mais no CRM.", "contactId");
    // The CRM is asked before the transaction opens, so the transaction doesn't wait for an
    // outside answer.
    context.transaction(() => keepLink(context, item, found[0]));
  } else context.transaction(() => refuseLink(context, item));
  return { context: await contextOf(context, item) };
});

rule(method.searchContacts, async ({ text = "" }, context) => {
  const { found = [] } = await ask(context, "find", { text }).catch((error: unknown) => {
    throw invalid(failureText(error));
  });
  return { contacts: found.slice(0, 10) };
});

rule(method.createContact, async ({ caseId, name = "", email = "", phone = "" }, context) => {
  const item = getCase(context, caseId);
  const { queued } = await submit(context, item, "contact", {
    name: name.trim(),
    email: email.trim(),
    phone: phone.trim(),
  });
  return { queued, context: await contextOf(context, item) };
});

/**
 * Gives, for example, "[DD/MM HH:mm] Ana (nota interna): Segue o boleto [boleto.pdf]". Attachments
 * appear by name only, and a message without text shows just these.
 */
const line = ({ createdAt, authorName, content, isInternal, attachments = [] }: CaseInteractionJson) =>
  `[${formatDatetime(createdAt, "DD/MM HH:mm")}] ${authorName ?? ""}${isInternal ? " (nota interna)" : ""}: ${[content, ...attachments.map(({ name }) => `[${name}]`)].filter(Boolean).join(" ")}`;

/** The text of the conversation without calls and system lines. */
function transcript(context: Context, { id }: CaseJson): string {
  // Internal notes leave the house only if the settings allow it.
  const { includeInternalNotes } = storedConfig(context);
  const messages = messagesOf(context).list({ match: { caseId: id }, orderBy: [{ fieldName: "id" }], limit: 2000 });
  // If the text is longer than 100,000 characters, its beginning is cut off, possibly in the
  // middle of a line.
  return messages
    .filter(({ isSystem, deleted, isInternal }) => !isSystem && !deleted && (!isInternal || includeInternalNotes))
    .map(line)
    .join("\n")
    .slice(-100_000);
}

const caseText = (item: CaseJson) => `Atendimento ${numberText(item)}`;

/** The current user's id in the CRM: by the settings, else the CRM finds him by his e-mail. */
const ownUser = (context: Context): string =>
  storedConfig(context).operatorUsers?.find(({ userId }) => userId === context.user.id)?.crmUserId ||
  (context.user.email ?? "");

rule(method.logActivity, async (request, context) => {
  const { caseId, mode, text = "", result = "", dealId = "", stageId = "", onResolve } = request;
  const item = getCase(context, caseId);
  const isSummary = mode === "CRM_ACTIVITY_MODE_SUMMARY";
  // Only a summary needs text of its own; otherwise the conversation follows, and the text is an
  // optional preface.
  if (isSummary && !text.trim()) throw invalid("Escreva o resumo, ou registre a conversa inteira.", "text");
  // The filter drops an empty half, so no stray blank lines remain when there is no preface or no
  // transcript.
  const said = isSummary ? text.trim() : [text.trim(), transcript(context, item)].filter(Boolean).join("\n\n");
  // The reference from endingOf is added only with onResolve; otherwise the key is absent
  // altogether.
  const { queued } = await submit(context, item, "activity", {
    title: caseText(item),
    text: said,
    result: result.trim(),
    dealId,
    stageId,
    owner: ownUser(context),
    case: numberText(item),
    ...(onResolve && { reference: endingOf(context, item.id!) }),
  });
  return { queued, context: await contextOf(context, item) };
});

rule(method.createTask, async ({ caseId, title = "", dueAt, ownerId = "", dealId = "", onResolve }, context) => {
  const item = getCase(context, caseId);
  // Asked of the stored provider before anything is submitted, so that no task is queued for a CRM
  // that can't take it.
  if (!capabilitiesOf(storedConfig(context).provider).tasks) throw invalid("Este CRM não recebe tarefas.");
  if (!title.trim()) throw invalid("Escreva o título da tarefa.", "title");
  // The owner chosen in the request wins, then the user's CRM id from the settings, then his
  // e-mail.
  const { queued } = await submit(context, item, "task", {
    title: title.trim(),
    due: dueAt ?? "",
    owner: ownerId || ownUser(context),
    dealId,
    case: numberText(item),
    ...(onResolve && { reference: endingOf(context, item.id!) }),
  });
  return { queued, context: await contextOf(context, item) };
});

rule(
  method.createDeal,
  async (
    {
      caseId,
      title = "",
      amount = 0,
      closeDate,
      pipelineId = "",
      stageId = "",
      ownerId = "",
      customFields = {},
      attachConversation,
    },
    context,
  ) => {
    const item = getCase(context, caseId);
    const { provider, departmentPipelines = [] } = storedConfig(context);
    if (!capabilitiesOf(provider).deals) throw invalid("Este CRM não recebe negócios.");
    if (!title.trim()) throw invalid("Escreva o título do negócio.", "title");
    // The pipeline in the request wins over the one set for the case's department; without either
    // it stays empty.
    const pipeline =
      pipelineId ||
      departmentPipelines.find(({ departmentId }) => departmentId === item.departmentId)?.pipelineId ||
      "";
    // Custom fields are spread first, so one that is called "title" or "amount" can't replace the
    // deal's own value.
    const data = {
      ...customFields,
      title: title.trim(),
      amount: String(amount),
      close: closeDate ?? "",
      pipelineId: pipeline,
      stageId,
      owner: ownerId || ownUser(context),
      case: numberText(item),
      ...(attachConversation && { text: transcript(context, item) }),
    };
    const { id, queued } = await submit(context, item, "deal", data);
    // The deal is put together from what was sent, not read back from the CRM; only the id comes
    // from submit.
    return {
      queued,
      deal: { id, title: data.title, amount: Number(amount), pipelineId: pipeline, stageId },
      context: await contextOf(context, item),
    };
  },
);

/** Suggests a deal by the last link that was sent to the customer, and the last price that was mentioned. */
rule(method.suggestDeal, ({ caseId }, context) => {
  const item = getCase(context, caseId);
  // Newest first, and without internal notes, system lines and deleted messages, so a price from a
  // note doesn't end up in the deal.
  const messages = messagesOf(context)
    .list({ match: { caseId: item.id }, orderBy: [{ fieldName: "id", direction: "DESC" }], limit: 50 })
    .filter(({ isInternal, isSystem, deleted }) => !isInternal && !isSystem && !deleted);
  // Finds the newest message that matches; if it holds several matches, the first of them counts.
  const first = (pattern: RegExp) => messages.map(({ content = "" }) => pattern.exec(content)).find(Boolean);
  const link = first(/https?:\/\/[^\s<>"]+/i)?.[0] ?? "";
  // The capture has to end in a digit, which leaves out punctuation: "R$ 1.250,00." gives
  // "1.250,00".
  const price = first(/R\$\s*(\d(?:[\d.,]*\d)?)/)?.[1] ?? "";
  const offer = offerIn(context, link);
  const { departmentPipelines = [] } = storedConfig(context);
  // The case's own title comes before the offer's, and the customer's name with the case number is
  // the last resort. The offer's amount wins over the price in the messages; if neither can be
  // read, the amount is 0.
  return {
    title: item.title || offer.title || `${item.visitorName || "Cliente"}, ${caseText(item).toLowerCase()}`,
    amount: offer.amount || (readNumber(price, 2) ?? 0),
    link,
    pipelineId: departmentPipelines.find(({ departmentId }) => departmentId === item.departmentId)?.pipelineId ?? "",
  };
});
