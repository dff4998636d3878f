/** What the fields of marketing are called; histories and refusals take their words from here. */
import type { CampaignJson, UtmSettingsJson } from "#schema/marketing/campaign/campaign_pb.js";
import type { CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import type { SegmentJson } from "#schema/marketing/segment/segment_pb.js";
import type { AutomationJson } from "#schema/marketing_automation/marketing_automation_pb.js";
import type { SocialPostJson, ReviewRequestJson } from "#schema/socialpost/socialpost_pb.js";
import type { SorteioJson } from "#schema/sorteio/sorteio_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * `satisfies` checks the rows against the message type and still keeps their exact keys and values
 * for whoever imports them. A dotted key such as "settings.utm" names a field inside a nested
 * message. The channel values are the same lower-case words that `stepTypes` gives as `channel`,
 * so a change here has to be made there too.
 */
export const campaignFields = {
  [OF]: "marketing.campaign.Campaign",
  name: { caption: "Nome" },
  channel: {
    caption: "Canal",
    options: [
      { value: "email", label: "E-mail" },
      { value: "whatsapp", label: "WhatsApp" },
      { value: "sms", label: "SMS" },
    ],
  },
  segmentName: { caption: "Lista ou segmento" },
  creativeName: { caption: "Criativo" },
  integrationName: { caption: "Conta de envio" },
  subject: { caption: "Assunto" },
  senderName: { caption: "Nome do remetente" },
  senderEmail: { caption: "Responder para" },
  scheduledAt: { caption: "Enviar em", type: "datetime" },
  folderName: { caption: "Pasta" },
  trackOpens: { caption: "Contar quem abre", type: "boolean" },
  "settings.utm": { caption: "Marcas dos links" },
} satisfies Fields<CampaignJson>;

/**
 * E-mail and plain message are two separate fields, and each is captioned by the kind of text it
 * holds, while `templateType` is shown as the channel.
 */
export const creativeFields = {
  [OF]: "marketing.creative.Creative",
  name: { caption: "Nome" },
  templateType: { caption: "Canal" },
  htmlContent: { caption: "E-mail" },
  textContent: { caption: "Mensagem" },
  tags: { caption: "Tags" },
  folderName: { caption: "Pasta" },
  source: { caption: "Origem" },
} satisfies Fields<CreativeJson>;

/**
 * One message serves both kinds, hence captions for criteria as well as for contacts. Keys with
 * `[*]` stand for a field in every entry of a list: "contacts[*].email" is the e-mail of each
 * contact, whereas "contacts" is the list as a whole. The options of the contact's status are
 * worded as answers to its caption, so "unsubscribed" reads "Recebe campanhas: Não".
 */
export const segmentFields = {
  [OF]: "marketing.segment.Segment",
  name: { caption: "Nome" },
  kind: {
    caption: "Tipo",
    options: [
      { value: "segment", label: "Segmento" },
      { value: "list", label: "Lista" },
    ],
  },
  description: { caption: "Descrição" },
  criteria: { caption: "Critérios" },
  contacts: { caption: "Contatos" },
  folderName: { caption: "Pasta" },
  "fieldDefinitions[*].name": { caption: "Campo da lista" },
  contactCount: { caption: "Quantos recebem", type: "number" },
  "contacts[*].name": { caption: "Nome" },
  "contacts[*].email": { caption: "E-mail" },
  "contacts[*].phone": { caption: "Telefone" },
  "contacts[*].status": {
    caption: "Recebe campanhas",
    options: [
      { value: "active", label: "Sim" },
      { value: "unsubscribed", label: "Não" },
    ],
  },
  "contacts[*].subscribedAt": { caption: "Entrou em", type: "datetime" },
  "contacts[*].unsubscribedAt": { caption: "Saiu em", type: "datetime" },
  "contacts[*].unsubscribeReason": { caption: "Motivo da saída" },
} satisfies Fields<SegmentJson>;

/**
 * `hashtags` go out with the caption, `tags` do not: `publishedContentFor` never reads the latter.
 * The `customContent` of a publication replaces `content` for that network alone, and only if it
 * is more than blanks.
 */
export const socialPostFields = {
  [OF]: "socialpost.SocialPost",
  title: { caption: "Título" },
  content: { caption: "Legenda" },
  hashtags: { caption: "Hashtags" },
  tags: { caption: "Tags internas" },
  medias: { caption: "Fotos e vídeos" },
  publications: { caption: "Redes" },
  language: { caption: "Idioma" },
  intelligenceGoal: { caption: "Objetivo de score" },
  "publications[*].customContent": { caption: "Legenda só para esta rede" },
} satisfies Fields<SocialPostJson>;

/**
 * A step's `configuration` is a single JSON text, read by `readConfiguration`, so it has one
 * caption here and none for the values inside it, such as days or subject.
 */
export const automationFields = {
  [OF]: "marketing_automation.Automation",
  name: { caption: "Nome" },
  description: { caption: "Descrição" },
  status: {
    caption: "Situação",
    options: [
      { value: "draft", label: "Rascunho" },
      { value: "active", label: "Ativa" },
      { value: "paused", label: "Pausada" },
    ],
  },
  segmentName: { caption: "Quem passa" },
  startsAt: { caption: "Começa em", type: "datetime" },
  steps: { caption: "Etapas" },
  "steps[*].type": { caption: "Tipo da etapa" },
  "steps[*].configuration": { caption: "Conteúdo da etapa" },
} satisfies Fields<AutomationJson>;

/**
 * `SorteioService` takes these as its fields, but its grid columns spell out "Nome" and "A cada"
 * again; a new wording has to be entered in both places.
 */
export const sorteioFields = {
  [OF]: "sorteio.Sorteio",
  nome: { caption: "Nome" },
  aCada: { caption: "A cada", type: "currency" },
  cupomImpressao: { caption: "Texto do cupom" },
  inicio: { caption: "Vale de" },
  fim: { caption: "Vale até" },
} satisfies Fields<SorteioJson>;

/**
 * Each caption ends with the link parameter it stands for, so that people can match it with what
 * they see in a campaign's address.
 */
export const utmSettingsFields = {
  [OF]: "marketing.campaign.UtmSettings",
  source: { caption: "Origem (utm_source)" },
  medium: { caption: "Meio (utm_medium)" },
  campaign: { caption: "Campanha (utm_campaign)" },
  content: { caption: "Conteúdo (utm_content)" },
  term: { caption: "Termo (utm_term)" },
} satisfies Fields<UtmSettingsJson>;

/**
 * These belong to the review request, a message of its own, and not to the post, which is why they
 * are not among `socialPostFields`.
 */
export const postReviewFields = {
  [OF]: "socialpost.ReviewRequest",
  note: { caption: "O que precisa mudar" },
} satisfies Fields<ReviewRequestJson>;
