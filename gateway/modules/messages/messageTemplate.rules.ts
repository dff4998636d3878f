/** Message templates: default texts and the company's own, which of them is used, and their approval by Meta. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import {
  MessageTemplateSchema,
  MessageTemplateService,
  type MessageTemplateJson,
  type WhatsAppOfficialJson,
} from "#schema/message_template/message_template_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { plainTextOf } from "../../../src/modules/messages/shared/plainText.ts";
import {
  isApprovedAt,
  TEMPLATE_CHANNELS,
  wholeContent,
  WHATSAPP_OFFICIAL as OFFICIAL,
} from "../../../src/modules/messages/shared/templateTexts.ts";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import { fillVariables, variablesIn } from "../../../src/modules/messages/shared/variables.ts";
import { besideColleagues } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { applyFilter, fold } from "../../core/filter.ts";
import { accountOf, setAccount, useKey } from "./messageAccounts.ts";
import { eventOf, eventTypes, messageEvents, systemText } from "./messageEvents.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { escapeHtml } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { accountsWith, accountTemplates, REFUSED, reviewOf } from "./shared/metaTemplates.ts";
import { sendTest } from "./shared/sending.ts";

/** The default texts. They are not stored, so that they change with new versions. */
const systemTemplates: MessageTemplateJson[] = messageEvents.flatMap((event) =>
  TEMPLATE_CHANNELS.map(({ value: channel }) => ({
    id: `sistema.${event.id}.${channel}`,
    name: event.name,
    eventType: event.id,
    channel,
    systemDefault: true,
    ...systemText(event, channel),
  })),
);

/** All templates for the company, with the information which are in use and which account sends them. */
export function allTemplates(context: Context, event = ""): MessageTemplateJson[] {
  // Stored templates keep their own isDefault flag, while that of a built-in text is worked out
  // here. If the company has one of its own in use for "vendas.pedido.pronto" on CHANNEL_WHATSAPP,
  // the built-in text with the same use key gets false; once that flag is cleared, it gets true
  // again without anything being written for it.
  const own = context.records(MessageTemplateSchema).list();
  const isReplaced = new Set(own.filter(({ isDefault }) => isDefault).map(useKey));
  return [
    ...own,
    // Default texts have no approval by Meta.
    ...systemTemplates.map((template) => ({
      ...template,
      isDefault: template.channel !== OFFICIAL && !isReplaced.has(useKey(template)),
    })),
  ]
    .filter(({ eventType }) => !event || eventType === event)
    .map((template) => ({
      ...template,
      integrationId: accountOf(context, template),
      ...(template.whatsappOfficial && {
        whatsappOfficial: {
          ...template.whatsappOfficial,
          integrationIds: accountsWith(context, template.whatsappOfficial),
        },
      }),
    }));
}

/**
 * Searches built-in and stored templates alike and returns the computed view, with the sending
 * account and the accounts that hold the approval. Callers that need only the stored record read
 * it from context.records instead.
 */
function find(context: Context, id = ""): MessageTemplateJson {
  const template = allTemplates(context).find((candidate) => candidate.id === id);
  if (!template) throw notFound();
  return template;
}

rule(MessageTemplateService.method.list, ({ eventType, channel, ids, filter }, context) => {
  const wanted = { eventType, channel };
  // The plain eventType and channel of the request become ordinary conditions beside those of the
  // filter. An empty value yields no condition, so it does not narrow the list.
  const conditions = Object.entries(wanted).flatMap(([fieldName, value]) => (value ? [{ fieldName, value }] : []));
  // Passing the event here narrows the list before accounts are looked up, because allTemplates
  // filters first and adds the accounts afterwards.
  const templates = allTemplates(context, eventType) as JsonObject[];
  const answer = applyFilter(MessageTemplateSchema, templates, {
    ...filter,
    conditions: [...(filter?.conditions ?? []), ...conditions],
    ids: [...(filter?.ids ?? []), ...(ids ?? [])],
  });
  return { messageTemplateList: answer as MessageTemplateJson[] };
});

rule(MessageTemplateService.method.get, ({ id }, context) => ({ messageTemplate: find(context, id) }));

rule(MessageTemplateService.method.listEvents, () => ({ events: eventTypes }));

// --- Writing

function check({ eventType, channel, subject, content }: MessageTemplateJson): void {
  // Runs for each write and each test message, so drafts that are not in use have to pass it too.
  // Text of nothing but spaces counts as missing.
  if (!eventOf(eventType)) throw invalid("Escolha quando a mensagem é enviada.", "messageTemplate.eventType");
  if (!TEMPLATE_CHANNELS.some(({ value }) => value === channel))
    throw invalid("Escolha o canal do modelo.", "messageTemplate.channel");
  // Only e-mail needs a subject; a template for another channel passes without one.
  if (channel === "CHANNEL_EMAIL" && !subject?.trim())
    throw invalid("Informe o assunto do e-mail.", "messageTemplate.subject");
  if (!content?.trim()) throw invalid("Escreva o texto do modelo.", "messageTemplate.content");
}

/**
 * The fields of all events together, with their braces. A field that belongs to another event
 * therefore passes demandKnownFields; one that belongs to no event is refused.
 */
const knownFields = new Set(eventTypes.flatMap(({ variables = [] }) => variables.map(({ expression }) => expression!)));

/** Refuses a field such as "{{nome}}" of campaigns in what goes out by itself. Whoever writes to one person fills in his own fields. */
function demandKnownFields({ eventType, channel, subject = "", content = "" }: MessageTemplateJson): void {
  // Two cases skip the test: the event for writing to one contact, and the official WhatsApp
  // channel.
  if (eventType === "pessoas.contato" || channel === OFFICIAL) return;
  // Subject and content are searched together and the first unknown field is named in the error.
  // "Olá, {{nome}}! {{contrato.numero}}" is refused because of {{nome}}.
  const strange = variablesIn(subject + content)
    .map((name) => `{{${name}}}`)
    .find((field) => !knownFields.has(field));
  if (strange)
    throw invalid(
      `O campo ${strange} não existe. Troque-o por um da lista, ou não ponha o modelo em uso.`,
      "messageTemplate.content",
    );
}

/**
 * The approval condition applies to the official channel alone. write uses this to drop the flag
 * silently, setDefault to refuse aloud.
 */
const mayBeUsed = (template: MessageTemplateJson) => template.channel !== OFFICIAL || isApprovedAt(template);

/** Only one template is in use for each event and channel. */
function retireOthers(context: Context, template: MessageTemplateJson): void {
  // The template passed in may be a built-in one. Its id matches no stored record, so the
  // company's own template for that use is retired, and allTemplates then shows the built-in text
  // as used.
  const records = context.records(MessageTemplateSchema);
  for (const other of records.list()) {
    if (other.isDefault && other.id !== template.id && useKey(other) === useKey(template))
      records.update(other.id!, { ...other, isDefault: false });
  }
}

/**
 * The one way by which the rules here save a template's text or approval. With an id it updates
 * that record, without one it creates a new one. An official template that may not be used yet is
 * saved with isDefault false instead of being refused, so a caller that wants an error must test
 * mayBeUsed first.
 */
function write(context: Context, template: MessageTemplateJson, id?: string): MessageTemplateJson {
  check(template);
  const records = context.records(MessageTemplateSchema);
  // integrationId is worked out on reading and belongs to the use, not to the template, so it is
  // taken out before saving. The approval data is set aside and put back for the official channel
  // only: a template moved to another channel loses it.
  const { integrationId: _, whatsappOfficial, ...own } = template;
  const next = {
    ...own,
    // Other channels know no approval.
    ...(template.channel === OFFICIAL && { whatsappOfficial }),
    systemDefault: false,
    isDefault: Boolean(template.isDefault) && mayBeUsed(template),
  };
  // Tested on the final flag, so a draft with unknown fields can be saved and is refused only when
  // it is to go into use.
  if (next.isDefault) demandKnownFields(next);
  // Saving and retiring the others share one transaction, so that two templates are not left in
  // use for the same event and channel. The stored record is used from here on because a new
  // template has its id only after create.
  return context.transaction(() => {
    const stored = id ? records.update(id, next) : records.create(next);
    if (stored.isDefault) retireOthers(context, stored);
    return find(context, stored.id);
  });
}

rule(MessageTemplateService.method.create, ({ messageTemplate = {} }, context) => {
  // An id or approval data sent by the client is dropped. A new official template thus starts
  // unapproved, and asking for isDefault at creation does not put it into use.
  const { id: _, whatsappOfficial: _1, ...template } = messageTemplate;
  return { messageTemplate: write(context, template) };
});

/** A changed text has to be approved by Meta again. Until then the former one stays in use: nobody thinks of reminders that have stopped. */
const afterChange = (
  { status, approved, approvedContent, ...rest }: WhatsAppOfficialJson,
  former = "",
): WhatsAppOfficialJson => ({
  ...rest,
  status: "",
  approved: approved || status === "APPROVED",
  approvedContent: status === "APPROVED" ? former : approvedContent,
  rejectedReason: "",
});

/**
 * Compares with the generated ids, such as "sistema.vendas.pedido.pronto.CHANNEL_WHATSAPP".
 * Built-in texts have no record, so update and delete must turn them away before they touch the
 * store.
 */
const ofSystem = (id = "") => systemTemplates.some((template) => template.id === id);

rule(MessageTemplateService.method.update, ({ id, messageTemplate = {}, updateMask }, context) => {
  // The id may come from the request itself or from within the template; the former wins.
  const key = id || messageTemplate.id || "";
  if (ofSystem(key)) throw invalid("O texto do sistema não muda. Salve a sua versão como um modelo novo.");
  // Read from the store and not through find, so that the computed account fields do not enter the
  // comparison or the merge.
  const before = context.records(MessageTemplateSchema).get(key);
  const sent = besideColleagues(context, MessageTemplateSchema, before, messageTemplate, updateMask);
  const after = changed(MessageTemplateSchema, before, sent, updateMask);
  // Only a new content resets the approval; a new name leaves it alone. Say text A is APPROVED and
  // becomes B: status turns "", approved is true and approvedContent is A. If B then becomes C
  // before any review, status is no longer APPROVED, so approvedContent stays A and not B, which
  // Meta has never approved.
  const isNewText = before.content !== after.content && after.whatsappOfficial;
  return {
    messageTemplate: write(
      context,
      isNewText ? { ...after, whatsappOfficial: afterChange(after.whatsappOfficial!, before.content) } : after,
      key,
    ),
  };
});

rule(MessageTemplateService.method.delete, (request, context, generic) => {
  const { id = "" } = request;
  if (ofSystem(id)) throw invalid("O texto do sistema não pode ser excluído.");
  // The flag is cleared before the generic deletion and in the same transaction. With no template
  // of the company's in use, allTemplates falls back to the built-in text, except on the official
  // channel, where there is none in use.
  return context.transaction(() => {
    const records = context.records(MessageTemplateSchema);
    const template = records.get(id);
    // A restored template must not replace the one in use by then.
    if (template.isDefault) records.update(id, { ...template, isDefault: false });
    return generic(request);
  });
});

rule(MessageTemplateService.method.setDefault, ({ id }, context) => {
  const template = find(context, id);
  // Without this test write would save the template with isDefault false and the caller would see
  // no error.
  if (!mayBeUsed(template)) throw invalid("Só um modelo aprovado pela Meta pode entrar em uso.");
  // A built-in text has no record to carry the flag, so choosing it means retiring the company's
  // own. Any other template goes through write, which checks its text and fields again and retires
  // the rest.
  if (template.systemDefault) context.transaction(() => retireOthers(context, template));
  else write(context, { ...template, isDefault: true }, id);
  return { messageTemplate: find(context, id) };
});

// --- Looking at it and trying it

/** The template with example values and the company's name. */
function render(context: Context, template: MessageTemplateJson) {
  const { eventType, channel, subject = "" } = template;
  const content = wholeContent(template);
  // Examples are keyed by the bare name, so the braces are cut off: "{{pedido.numero}}" becomes
  // "pedido.numero". An unknown event gives no examples, and its fields stay unfilled.
  const examples = Object.fromEntries(
    (eventOf(eventType)?.variables ?? []).map(({ expression, example }) => [expression!.slice(2, -2), example]),
  );
  const org = context.orgs.get(context.orgId);
  // The company's values come after the examples and override them. A company without a phone
  // number shows the example one.
  const values = {
    ...examples,
    "empresa.nome": companyName(org),
    "empresa.telefone": org.telefone || examples["empresa.telefone"],
  };
  const isMail = channel === "CHANNEL_EMAIL";
  // Values are escaped only where they enter HTML: "Loja & Cia" becomes "Loja &#38; Cia" in the
  // body, but stays as it is in the subject. The plain text of an e-mail is made from the filled
  // HTML, so both say the same.
  const html = isMail ? fillVariables(content, values, escapeHtml) : "";
  return {
    subject: isMail ? fillVariables(subject, values) : "",
    html,
    text: isMail ? plainTextOf(html) : fillVariables(content, values),
  };
}

// The request is itself the template, so unsaved text can be previewed. It is not checked, and
// half-written templates are rendered as well.
rule(MessageTemplateService.method.preview, (request, context) => render(context, request));

rule(MessageTemplateService.method.sendTest, ({ id, messageTemplate, to = "", integrationId }, context) => {
  // A saved template is taken by its id, otherwise the draft in the request is used. With neither,
  // the empty object fails in check.
  const template = id ? find(context, id) : (messageTemplate ?? {});
  check(template);
  if (!to.trim()) throw invalid("Informe para onde vai o teste.", "to");
  const { subject, html, text } = render(context, template);
  const channel = template.channel as ChannelJson;
  // html is empty for channels other than e-mail, so those send the plain text. The account is the
  // one named in the request, not the one usually chosen for the event.
  sendTest(context, { channel, participantIds: [to.trim()], title: subject, content: html || text, integrationId });
  return {};
});

// --- The account that sends

rule(MessageTemplateService.method.getIntegration, (use, context) => ({ integrationId: accountOf(context, use) }));

rule(MessageTemplateService.method.setIntegration, ({ integrationId = "", ...use }, context) => {
  if (!eventOf(use.eventType)) throw invalid("Escolha quando a mensagem é enviada.", "eventType");
  // An empty id skips the account test and is handed on, which takes back the choice. The system
  // sender is accepted without a look at the integrations, but for e-mail only; any other account
  // must be of the same channel as the use.
  if (integrationId && !(integrationId === SYSTEM_SENDER.id && use.channel === "CHANNEL_EMAIL")) {
    const { channel } = context.records(IntegrationSchema).get(integrationId);
    if (channel !== use.channel) throw invalid("Esta conta não envia mensagens deste canal.", "integrationId");
  }
  setAccount(context, use, integrationId);
  return {};
});

// --- Meta

rule(MessageTemplateService.method.submitWhatsAppOfficial, ({ id }, context) => {
  const template = find(context, id);
  if (template.systemDefault || template.channel !== OFFICIAL)
    throw invalid("Só um modelo próprio do WhatsApp oficial vai para a Meta.");
  // This is the account find has worked out for the template's event and channel, so it can be
  // missing even though the template is complete.
  if (!template.integrationId) throw invalid("Escolha a conta de envio antes de enviar o modelo para a Meta.");
  // Each run of other characters becomes a single underscore, as in "pedido pronto" to
  // "pedido_pronto".
  const name = fold(template.name!).replace(/[^a-z\d]+/g, "_");
  const { integrationIds: former = [] } = template.whatsappOfficial ?? {};
  // True if the template is known at some accounts but not at the one that sends now. With former
  // ["oficial", "balcao"] and "filial" sending, the text approved earlier is dropped, since that
  // approval was not given to "filial".
  const isOtherAccount = former.length > 0 && !former.includes(template.integrationId);
  // The order of the spread matters. Name and language stand before it, so a template submitted
  // again keeps those it already has; status, time, reason and account stand after it and replace
  // the stored ones. approved and approvedContent carry over, which lets the former text go on
  // during the review.
  const whatsappOfficial: WhatsAppOfficialJson = {
    name,
    language: "pt_BR",
    ...template.whatsappOfficial,
    status: "PENDING",
    submittedAt: new Date().toISOString(),
    rejectedReason: "",
    integrationIds: [template.integrationId],
    ...(isOtherAccount && { approvedContent: "" }),
  };
  write(context, { ...template, whatsappOfficial }, id);
  return { whatsappOfficial };
});

function reviewed(template: MessageTemplateJson): WhatsAppOfficialJson {
  const state = template.whatsappOfficial ?? {};
  // "PENDING" here means that there is nothing new to store. It covers a review still running as
  // well as a template that is not under review, such as one with status "" or APPROVED.
  const status =
    state.status === "PENDING" ? reviewOf(template.content, Date.parse(state.submittedAt ?? "")) : "PENDING";
  if (status === "PENDING") return state;
  // A refusal leaves approved and approvedContent as they were, so an earlier approved text stays
  // usable. An approval empties approvedContent, because the current content is now the approved
  // one.
  return status === "REJECTED"
    ? { ...state, status, rejectedReason: REFUSED }
    : { ...state, status, approved: true, approvedContent: "" };
}

/** Stores what Meta has decided meanwhile. */
function lookAtMeta(context: Context, template: MessageTemplateJson): MessageTemplateJson {
  const whatsappOfficial = reviewed(template);
  // reviewed hands back the very same object when nothing was decided, so comparing by identity
  // avoids a needless write. Built-in texts are left out because they have no record to update.
  return whatsappOfficial === template.whatsappOfficial || template.systemDefault
    ? template
    : write(context, { ...template, whatsappOfficial }, template.id);
}

// Each id is looked up anew, and an unknown one makes the whole call fail with notFound.
rule(MessageTemplateService.method.syncWhatsAppOfficial, ({ ids = [] }, context) => ({
  messageTemplateList: ids.map((id) => lookAtMeta(context, find(context, id))),
}));

/** Whoever sends a text for approval goes on with his day: it is in use as soon as Meta approves it, though nobody looks. */
export function followReviews(context: Context): void {
  // Chosen from the stored records, without working out accounts for templates that are not
  // waiting.
  const waiting = context
    .records(MessageTemplateSchema)
    .list({ match: { channel: OFFICIAL } })
    .filter(({ whatsappOfficial }) => whatsappOfficial?.status === "PENDING");
  // Each one is read again through find, since lookAtMeta expects the computed view and may have
  // written to the store for the one before.
  for (const { id } of waiting) lookAtMeta(context, find(context, id));
}
// Registered when this module is loaded, so importing it is enough to have reviews followed for
// each company.
everyMinute((store) => forEachCompany(store, followReviews));

rule(MessageTemplateService.method.listMetaTemplates, ({ integrationId = "" }, context) => {
  const { channel } = context.records(IntegrationSchema).get(integrationId);
  // An account of another channel gets an empty list and not an error.
  const templates = channel === OFFICIAL ? accountTemplates(context, integrationId) : [];
  return {
    templates: templates.map(({ id, name, language, status, body, buttonDetails }) => ({
      id,
      name,
      language,
      status,
      body,
      buttonDetails,
    })),
  };
});

rule(
  MessageTemplateService.method.importWhatsAppOfficial,
  ({ eventType, integrationId = "", metaId, bodyParams = [], buttonParams = [] }, context) => {
    const source = accountTemplates(context, integrationId).find(({ id }) => id === metaId);
    if (!source) throw notFound("Este modelo não existe mais na conta da Meta.");
    // Counts distinct parameters: "{{1}} {{2}} {{1}}" needs two variables. A text without any
    // gives null from match, which makes an empty set.
    const parameters = new Set(source.body!.match(/\{\{\d+\}\}/g));
    if (bodyParams.filter(Boolean).length < parameters.size)
      throw invalid("Escolha uma variável para cada parâmetro do texto.", "bodyParams");
    // buttonParams runs parallel to the buttons, so a button without a parameter still takes up a
    // place, which may be empty.
    if (source.buttonDetails!.some((button, index) => button.hasParameter && !buttonParams[index])) {
      throw invalid("Escolha a variável do link de cada botão.", "buttonParams");
    }
    // Parameters count from 1 and the array from 0, so {{2}} takes bodyParams[1].
    const content = source.body!.replace(/\{\{(\d+)\}\}/g, (_, number: string) => bodyParams[Number(number) - 1]);
    const { status = "", name = "", language } = source;
    // The status is taken over from the account, so a template already approved there needs no new
    // submission. Both button lists get one entry for each button, to keep their positions
    // aligned.
    const whatsappOfficial = {
      status,
      approved: status === "APPROVED",
      metaId,
      name,
      language,
      buttonParams: source.buttonDetails!.map((_, index) => buttonParams[index] ?? ""),
      buttonTexts: source.buttonDetails!.map(({ text = "" }) => text),
      integrationIds: [integrationId],
    };
    // isDefault is not set, so an imported template is not in use until someone chooses it.
    // Underscores in Meta's name become spaces for display.
    const messageTemplate = write(context, {
      name: name.replaceAll("_", " "),
      eventType,
      channel: OFFICIAL,
      content,
      whatsappOfficial,
    });
    return { messageTemplate };
  },
);
