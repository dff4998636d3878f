/** One text or creative at once to many: what is checked, and the campaign that comes of it. */
import type { CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import type { CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import type { ContactJson, SegmentJson } from "#schema/marketing/segment/segment_pb.js";
import type { CampaignService } from "@/modules/marketing/shared/CampaignService";
import { creativeChannels, type CreativeService } from "@/modules/marketing/shared/CreativeService";
import type { SegmentService } from "@/modules/marketing/shared/SegmentService";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "@/modules/messages/shared/addresses";
import type { AnyService } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";

export interface AudienceContact extends ContactJson {
  /** False: left out of this send. */
  _kept: boolean;
}

export interface QuickSend {
  /** "email", "whatsapp" or "sms". */
  channel: string;
  subject: string;
  content: string;
  /** A creative of the register, which takes the place of the typed content. */
  creative?: CreativeJson;
  integrationId: string;
  /** A list or segment of the register, with its contacts; without one, the typed recipients count. */
  segment?: Pick<SegmentJson, "id" | "name">;
  contacts: AudienceContact[];
  /** One in each line; commas and semicolons part them too. */
  recipients: string;
}

export const ACCOUNT_LABEL = "Conta remetente";

const isMail = ({ channel }: QuickSend) => channel === "email";
const keptContacts = ({ contacts }: QuickSend) => contacts.filter(({ _kept }) => _kept);

export const hasAddress = (contact: ContactJson, channel: string): boolean =>
  Boolean(channel === "email" ? contact.email : contact.phone);

/** Each address once, however it is written. */
function typedRecipients(send: QuickSend): string[] {
  const typed = send.recipients
    .split(/[\n,;]+/)
    .map((entry) => entry.trim())
    .filter(Boolean);
  const keyOf = (entry: string) => (isMail(send) ? entry.toLowerCase() : phoneDigits(entry) || entry);
  return [...new Map(typed.map((entry) => [keyOf(entry), entry])).values()];
}

export const recipientCount = (send: QuickSend): number =>
  send.segment
    ? keptContacts(send).filter((contact) => hasAddress(contact, send.channel)).length
    : typedRecipients(send).length;

export const channelLabel = (channel: string): string =>
  creativeChannels.find(({ value }) => value === channel)?.text ?? channel;

/** What is missing or wrong, or nothing. */
export function faultOf(send: QuickSend): string | undefined {
  if (!send.channel) return "Escolha o canal de envio.";
  if (isMail(send) && !send.subject.trim()) return "Informe o assunto do e-mail.";
  if (!send.creative && !send.content.trim()) return "Escolha um criativo ou escreva o conteúdo da mensagem.";
  if (!send.integrationId) return `Selecione a ${ACCOUNT_LABEL.toLowerCase()} para o envio.`;
  if (send.segment) {
    if (recipientCount(send) > 0) return undefined;
    return isMail(send) ? "Nenhum contato selecionado possui e-mail." : "Nenhum contato selecionado possui telefone.";
  }
  const typed = typedRecipients(send);
  if (typed.length === 0) return "Escolha uma lista ou segmento, ou informe os destinatários manualmente.";
  const wrong = typed.filter((entry) => !(isMail(send) ? isEmailAddress : isPhoneNumber)(entry));
  return wrong.length > 0 ? `Destinatários inválidos: ${wrong.join(", ")}` : undefined;
}

const ESCAPES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };

/** A typed text as the body of an e-mail: one paragraph with its lines. */
export const htmlOf = (text: string): string =>
  `<p>${text.replace(/[&<>]/g, (character) => ESCAPES[character]).replace(/[\r\n]+/g, "<br>")}</p>`;

const TAGS = ["envio-rapido"];

function newCreative(send: QuickSend, stamp: string): CreativeJson {
  const content = isMail(send) ? { htmlContent: htmlOf(send.content) } : { textContent: send.content };
  return { name: `Envio rápido ${stamp}`, templateType: send.channel, tags: TAGS, ...content };
}

/** Who is to receive it. Of typed recipients nobody knows more than the address. */
export function audienceOf(send: QuickSend): ContactJson[] {
  if (send.segment) return keptContacts(send).map(({ _kept, ...contact }) => contact);
  return typedRecipients(send).map((entry) => ({
    id: newUuid(),
    name: entry,
    email: isMail(send) ? entry : "",
    phone: isMail(send) ? "" : entry,
    status: "active",
  }));
}

const newList = (send: QuickSend, stamp: string): SegmentJson => ({
  name: `Envio rápido ${stamp}`,
  kind: "list",
  tags: TAGS,
  description: `Criado pelo envio rápido ${send.segment ? `a partir do segmento ${send.segment.name}` : "com destinatários manuais"}`,
  contacts: audienceOf(send),
});

export interface QuickSendServices {
  creatives: CreativeService;
  segments: SegmentService;
  campaigns: CampaignService;
}

async function create<Sent extends { id?: string }>(service: AnyService, record: Sent, failure: string) {
  const answer = await service.POST(service.collectionPath!, { [service.entityKey!]: record });
  const created = service.getRecordFromResponse(answer) as Sent | undefined;
  if (!created?.id) throw errorRecord(failure);
  return created;
}

/** Makes the campaign, and what it lacks. What was made before a failure stays on the server. */
async function makeCampaign(
  send: QuickSend,
  { creatives, segments, campaigns }: QuickSendServices,
  stamp: string,
): Promise<CampaignJson> {
  const creative =
    send.creative ??
    (await create(creatives, newCreative(send, stamp), "Não foi possível criar o criativo do envio rápido."));
  const isWhole = send.segment && send.contacts.every(({ _kept }) => _kept);
  const segment = isWhole
    ? send.segment!
    : await create(segments, newList(send, stamp), "Não foi possível criar a lista do envio rápido.");
  return create<CampaignJson>(
    campaigns,
    {
      name: `Envio rápido — ${creative.name || channelLabel(send.channel)} — ${stamp}`,
      channel: send.channel,
      segmentId: segment.id,
      creativeId: creative.id,
      subject: isMail(send) ? send.subject.trim() : "",
      integrationId: send.integrationId,
      dispatchMode: "manual",
      trackOpens: true,
    },
    "Campanha não foi criada.",
  );
}

/**
 * Starts the campaign of a send. `begun` has those of the same dialog whose start failed: the same content again is the same
 * campaign, which goes out once, whatever answers were lost.
 */
export async function runQuickSend(
  send: QuickSend,
  services: QuickSendServices,
  stamp: string,
  begun = new Map<string, CampaignJson>(),
): Promise<CampaignJson> {
  const { campaigns } = services;
  const content = JSON.stringify(send);
  const campaign = begun.get(content) ?? (await makeCampaign(send, services, stamp));
  begun.set(content, campaign);
  await campaigns.dispatchCampaign(campaign.id).catch(async (failure: unknown) => {
    if (!(await campaigns.hasGoneOut(campaign.id!, failure))) throw failure;
  });
  return campaign;
}
