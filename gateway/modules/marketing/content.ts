/** Builds the message of a campaign for each recipient. */
import { createHash } from "node:crypto";
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import type { CampaignJson, UtmSettingsJson } from "#schema/marketing/campaign/campaign_pb.js";
import type { CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import type { ContactJson } from "#schema/marketing/segment/segment_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { fillVariables, variablesIn } from "../../../src/modules/messages/shared/variables.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { escapeHtml, publicAddress } from "../../core/pages.ts";
import { withLinks } from "../messages/shared/links.ts";
import { whatsAppOf } from "../messages/shared/sending.ts";

const channels: Record<string, ChannelJson> = { email: "CHANNEL_EMAIL", sms: "CHANNEL_SMS" };

export const channelOf = (context: Context, { channel = "", integrationId }: CampaignJson): ChannelJson =>
  channels[channel] ?? whatsAppOf(context, integrationId);

type Content = Pick<CreativeJson, "htmlContent" | "textContent">;
type Head = Pick<CampaignJson, "id" | "name" | "channel" | "subject" | "senderName" | "settings">;

const utmOf = ({ name = "", channel = "", settings }: Head): Required<UtmSettingsJson> => {
  const { source, medium, campaign, content = "", term = "" } = settings?.utm ?? {};
  return { source: source || "orbiva", medium: medium || channel, campaign: campaign || name, content, term };
};

export type Values = Record<string, string>;

/** Prefix of variables within an address, whose values must be URL-encoded: "João & Ana" would end a parameter. */
const IN_ADDRESS = "endereco.";
const forAddresses = (values: Values): Values =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [IN_ADDRESS + name, encodeURIComponent(value)]));

/** Placeholders for variables while an address is parsed, which would encode them. */
const PLACE = /qzv(\d+)vzq/g;
const withPlaces = (address: string): string =>
  fillVariables(address, Object.fromEntries(variablesIn(address).map((name, index) => [name, `qzv${index}vzq`])));
function besideVariables(address: string, change: (address: string) => string): string {
  const names = variablesIn(address);
  return change(withPlaces(address)).replace(PLACE, (_, index: string) => `{{${IN_ADDRESS}${names[Number(index)]}}}`);
}

/** Adds UTM parameters to an address, so that visits and sales can be traced; those set by the author stay. */
function marked(address: string, campaign: Head): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  const { source, medium, campaign: name, content, term } = utmOf(campaign);
  const marks = {
    utm_source: source,
    utm_medium: medium,
    utm_campaign: name,
    utm_content: content,
    utm_term: term,
    campaign_id: campaign.id ?? "",
  };
  for (const [key, value] of Object.entries(marks))
    if (value && !url.searchParams.has(key)) url.searchParams.set(key, value);
  return url.href;
}

/** The address without UTM parameters. */
export function bare(address = ""): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  for (const key of [...url.searchParams.keys()])
    if (key.startsWith("utm_") || key === "campaign_id") url.searchParams.delete(key);
  return url.href;
}

/** Whether the text is made of these parts, with anything between them. */
function consistsOf(text: string, parts: readonly string[]): boolean {
  let at = 0;
  for (const [index, part] of parts.entries()) {
    const next = index && index === parts.length - 1 ? text.lastIndexOf(part) : text.indexOf(part, at);
    if (next < at || (!index && next)) return false;
    at = next + part.length;
  }
  return at === text.length;
}

/** Finds the link as it was written for a recipient's own one, so that clicks are counted together. */
export function writtenLink(campaign: Head, { htmlContent = "", textContent = "" }: Content, address: string): string {
  const isMail = campaign.channel === "email";
  let found = address;
  withLinks(isMail ? htmlContent || textContent : textContent, isMail, (link) => {
    const parts = bare(marked(withPlaces(link), campaign)).split(/qzv\d+vzq/);
    if (parts.length > 1 && consistsOf(address, parts)) found = link;
    return link;
  });
  return found;
}

/** Values of the variables for a contact; unknown ones are empty, so that no customer reads a variable's name. */
export function valuesIn(context: Context, { senderName }: Head): (contact: ContactJson) => Values {
  const empresa = companyName(context.orgs.get(context.orgId));
  const people = context.records(PersonSchema);
  const remetente = senderName || context.caller.user?.name || empresa;
  return ({ id = "", name = "", company, email = "", phone = "", attributes }) => {
    const { contacts = [], address = [] } = (id && people.find(id)) || {};
    return {
      ...attributes,
      nome: name,
      contato: contacts.find((contact) => contact.name)?.name ?? name,
      fantasia: company || name,
      email,
      telefone: phone,
      remetente,
      empresa,
      cidade: address.find(({ city }) => city)?.city ?? "",
    };
  };
}

export interface Rendered {
  subject: string;
  html: string;
  text: string;
  missing: string[];
}

/** Makes the addresses of pictures absolute, as mail programs need them. */
const withWholeAddresses = (html: string): string =>
  html.replace(/<img\b[^<>]*>/gi, (tag) =>
    tag.replace(/(\ssrc=")(\/[^/"][^"]*)/i, (_, start: string, path: string) => start + publicAddress(path)),
  );

/** Compiles a text with variables. Unknown ones, such as mistyped names, are left out; the preview reports them. */
export function writer(campaign: Head, { htmlContent = "", textContent = "" }: Content): (values: Values) => Rendered {
  const isMail = campaign.channel === "email";
  const subject = isMail ? (campaign.subject ?? "") : "";
  const body = isMail ? htmlContent || escapeHtml(textContent).replaceAll("\n", "<br>") : textContent;
  const names = variablesIn(subject + body);
  const content = withLinks(isMail ? withWholeAddresses(body) : body, isMail, (address) =>
    besideVariables(address, (plain) => marked(plain, campaign)),
  );
  return (values) => {
    const plain = { ...Object.fromEntries(names.map((name) => [name, ""])), ...values };
    const known = { ...plain, ...forAddresses(plain) };
    return {
      subject: fillVariables(subject, known),
      html: isMail ? fillVariables(content, known, escapeHtml) : "",
      text: isMail ? "" : fillVariables(content, known),
      missing: names.filter((name) => !values[name]),
    };
  };
}

/** Refuses a text that is empty for the channel, such as one written only for e-mail. */
export function demandText(channel = "", { htmlContent, textContent }: Content): void {
  const text = channel === "email" ? htmlContent || textContent : textContent;
  if (!text?.trim()) throw invalid("O criativo escolhido não tem mensagem para este canal.", "creativeId");
}

/** Sender and reply address of an e-mail. */
export const envelopeFields = ({ senderName, senderEmail }: CampaignJson): Record<string, string> => ({
  ...(senderName && { senderName }),
  ...(senderEmail && { replyTo: senderEmail }),
});

/** Fingerprint of the text: whoever sends it confirms which version he has read. */
export const textRevision = ({ htmlContent = "", textContent = "" }: Content): string =>
  createHash("sha256")
    .update(JSON.stringify([htmlContent, textContent]))
    .digest("base64url")
    .slice(0, 16);

/** The recipient's address; phone numbers as digits only, by which replies are matched. */
const addressOf = (channel: string | undefined, { email = "", telefone = "" }: Values): string =>
  channel === "email" ? email : phoneDigits(telefone) || telefone;

/** Compiles a function that makes the message for each contact. */
export function composer(
  context: Context,
  campaign: CampaignJson,
  creative: CreativeJson,
): (contact: ContactJson) => MessageJson {
  const [valuesFor, write, channel] = [
    valuesIn(context, campaign),
    writer(campaign, creative),
    channelOf(context, campaign),
  ];
  const { user } = context.caller;
  return (contact) => {
    const values = valuesFor(contact);
    const { subject, html, text } = write(values);
    return {
      type: "MESSAGE_TYPE_CAMPAIGN",
      channel,
      integrationId: campaign.integrationId,
      title: subject,
      content: html || text,
      participantIds: [addressOf(campaign.channel, values)],
      participantNames: [values.nome!],
      creatorId: user?.id,
      creatorName: user?.name,
      documentId: campaign.id,
      // Keep the contact's id and e-mail, to check before sending whether he has left.
      customFields:
        campaign.channel === "email"
          ? envelopeFields(campaign)
          : { ...(values.email && { contactEmail: values.email }), ...(contact.id && { contactId: contact.id }) },
    };
  };
}
