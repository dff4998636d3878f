/** Campaigns: who receives them, and the messages that their dispatch makes. */
import { type ChannelJson, type MessageJson } from "#schema/apps/message/message_pb.js";
import { CampaignSchema, CampaignService } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema, SegmentService, type ContactJson, type SegmentJson } from "#schema/marketing/segment/segment_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { isMobileNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { escapeHtml } from "../../core/pages.ts";
import { rule } from "../../core/rules.ts";
import { sendInTurn, whatsAppOf } from "../messages/shared/sending.ts";
import { refusesMailings, unsubscribePath } from "../privacy/shared/subscriptions.ts";

const isActive = ({ status }: ContactJson) => status !== "unsubscribed";

function toContact({ id, name, name2, cpfCnpj = "", contacts = [] }: PersonJson): ContactJson {
  const email = contacts.find((contact) => contact.email)?.email ?? "";
  const phones = contacts.map((contact) => contact.phone ?? "").filter(Boolean);
  const phone = phones.find(isMobileNumber) ?? phones[0] ?? "";
  return { id, name, company: cpfCnpj.length === 14 ? name2 || name : "", email, phone, status: "active" };
}

/** The contacts that a list or a segment stands for now. */
function contactsOf(context: Context, { kind, criteria = [], contacts = [] }: SegmentJson): ContactJson[] {
  if (kind !== "segment") return contacts;
  const conditions = criteria.map(({ field, value }) => ({ fieldName: field, value }));
  const active = { fieldName: "status", value: "PERSON_STATUS_ACTIVE" };
  return context.records(PersonSchema).list({ conditions: [...conditions, active] }).map(toContact);
}

const counted = (context: Context, segment: SegmentJson): SegmentJson => ({
  ...segment,
  contactCount: contactsOf(context, segment).filter(isActive).length,
});

rule(SegmentService.method.list, (request, context, generic) => ({
  // A list of audiences needs no addresses.
  segmentList: generic(request).segmentList?.map((segment) => ({ ...counted(context, segment), contacts: request.ids?.length ? segment.contacts : [] })),
}));

rule(SegmentService.method.resolveContacts, ({ id = "" }, context) => ({
  contacts: contactsOf(context, context.records(SegmentSchema).get(id)).filter(isActive),
}));

rule(CampaignService.method.create, ({ campaign = {} }, context, generic) => {
  const records = context.records(CampaignSchema);
  const { segmentId = "", creativeId = "" } = campaign;
  const segmentName = context.records(SegmentSchema).get(segmentId).name;
  const creativeName = context.records(CreativeSchema).get(creativeId).name;
  return context.transaction(() => {
    const created = generic({ campaign: { ...campaign, segmentName, creativeName } }).campaign!;
    return { campaign: records.update(created.id!, { ...created, status: "CAMPAIGN_STATUS_DRAFT", number: records.nextNumber("number") }) };
  });
});

/** What the texts can say to a contact. What nobody knows of him stays out of them: no customer should read a variable. */
function valuesFor(context: Context, { id = "", name = "", company, email = "", phone = "" }: ContactJson): Record<string, string> {
  const { orgCodinome, name: orgName = "" } = context.orgs.get(context.orgId);
  const { contacts = [], address = [] } = context.records(PersonSchema).find(id) ?? {};
  return {
    nome: name,
    contato: contacts.find((contact) => contact.name)?.name ?? name,
    fantasia: company || name,
    email,
    telefone: phone,
    remetente: context.user.name ?? "",
    empresa: orgCodinome || orgName,
    cidade: address.find(({ city }) => city)?.city ?? "",
  };
}

const channels: Record<string, ChannelJson> = { email: "CHANNEL_EMAIL", sms: "CHANNEL_SMS" };

rule(CampaignService.method.dispatch, ({ id = "" }, context) => {
  const records = context.records(CampaignSchema);
  const campaign = records.get(id);
  if (campaign.status !== "CAMPAIGN_STATUS_DRAFT") throw invalid("Esta campanha já foi enviada.");
  const { channel: name = "", integrationId, subject } = campaign;
  const isMail = name === "email";
  const { htmlContent = "", textContent = "" } = context.records(CreativeSchema).get(campaign.creativeId!);
  const contacts = contactsOf(context, context.records(SegmentSchema).get(campaign.segmentId!));
  const addressOf = ({ email = "", phone = "" }: ContactJson) => (isMail ? email.trim().toLowerCase() : phoneDigits(phone));
  // Whoever stands in the list twice hears of it once.
  const mayReceive = (contact: ContactJson) => isActive(contact) && !(isMail && refusesMailings(context, contact.email ?? ""));
  const byAddress = new Map(contacts.filter(mayReceive).map((contact) => [addressOf(contact), contact]));
  byAddress.delete("");
  const reachable = [...byAddress.values()];
  if (reachable.length === 0) throw invalid(isMail ? "Nenhum contato desta lista tem e-mail." : "Nenhum contato desta lista tem telefone.");
  const channel = channels[name] ?? whatsAppOf(context, integrationId);

  const messages = reachable.map((contact): MessageJson => {
    const values = valuesFor(context, contact);
    return {
      type: "MESSAGE_TYPE_CAMPAIGN",
      channel,
      integrationId,
      title: isMail ? fillVariables(subject ?? "", values) : "",
      content: isMail ? fillVariables(htmlContent, values, escapeHtml) : fillVariables(textContent, values),
      participantIds: [isMail ? values.email : values.telefone],
      participantNames: [values.nome],
      creatorId: context.user.id,
      creatorName: context.user.name,
      documentId: id,
    };
  });
  const wayOut = ({ participantIds: [address] = [] }: MessageJson) =>
    isMail ? { text: "Não quero mais receber", path: unsubscribePath(context, address) } : undefined;
  return context.transaction(() => {
    sendInTurn(context, messages, wayOut);
    const now = new Date().toISOString();
    const count = { totalRecipients: reachable.length, totalSent: reachable.length };
    const { id: sentBy, name: sentByName } = context.user;
    return { campaign: records.update(id, { ...campaign, ...count, status: "CAMPAIGN_STATUS_COMPLETED", sentAt: now, sentBy, sentByName }) };
  });
});
