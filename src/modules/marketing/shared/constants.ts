/** The words of campaigns: their states, those of their messages, and the variables of their texts. */

export interface StatusInfo {
  label: string;
  type: "default" | "info" | "warning" | "success" | "danger";
}

/** By the number of the state; a number without a row shows the first one. */
export const campaignStatusInfo: Record<number, StatusInfo> = {
  0: { label: "Indefinido", type: "default" },
  1: { label: "Rascunho", type: "default" },
  2: { label: "Agendada", type: "info" },
  3: { label: "Enviando", type: "warning" },
  4: { label: "Pausada", type: "warning" },
  5: { label: "Enviada", type: "success" },
  6: { label: "Falhou", type: "danger" },
};

export const campaignSendStatusInfo: Record<number, StatusInfo> = {
  0: { label: "Indefinido", type: "default" },
  1: { label: "Pendente", type: "default" },
  2: { label: "Enviado", type: "info" },
  3: { label: "Entregue", type: "success" },
  4: { label: "Aberto", type: "success" },
  5: { label: "Clicado", type: "warning" },
  6: { label: "Bounce", type: "warning" },
  7: { label: "Falhou", type: "danger" },
  8: { label: "Descadastrou", type: "warning" },
};

export const campaignStates = ["UNSPECIFIED", "DRAFT", "SCHEDULED", "SENDING", "PAUSED", "COMPLETED", "FAILED"];
const sendStates = [
  "UNSPECIFIED",
  "PENDING",
  "SENT",
  "DELIVERED",
  "OPENED",
  "CLICKED",
  "BOUNCED",
  "FAILED",
  "UNSUBSCRIBED",
];

/** The number of a coded value that may come as number, as text or by its name; 0 for everything else. */
export function enumNumber(value: unknown, prefix: string, names: readonly string[]): number {
  if (typeof value === "number") return Number.isNaN(value) ? 0 : value;
  const text = typeof value === "string" ? value.trim() : "";
  if (!text) return 0;
  const number = Number(text);
  return Number.isNaN(number)
    ? Math.max(
        0,
        names.findIndex((name) => prefix + name === text),
      )
    : number;
}

export const normalizeCampaignStatus = (value: unknown): number =>
  enumNumber(value, "CAMPAIGN_STATUS_", campaignStates);
export const normalizeCampaignSendStatus = (value: unknown): number =>
  enumNumber(value, "CAMPAIGN_SEND_STATUS_", sendStates);

export const statusRow = (status: unknown): StatusInfo =>
  campaignStatusInfo[normalizeCampaignStatus(status)] ?? campaignStatusInfo[0]!;
export const sendStatusRow = (status: unknown): StatusInfo =>
  campaignSendStatusInfo[normalizeCampaignSendStatus(status)] ?? campaignSendStatusInfo[0]!;

/** Variables of creatives and subjects; the server fills them in for each recipient. */
export const campaignTemplateVariables = [
  { token: "{{nome}}", hint: "Nome do cadastro — razão social, no caso de empresa" },
  { token: "{{contato}}", hint: "Nome da pessoa de contato do cadastro" },
  { token: "{{fantasia}}", hint: "Nome fantasia do cadastro" },
  { token: "{{email}}", hint: "E-mail do contato" },
  { token: "{{telefone}}", hint: "Telefone do contato" },
  { token: "{{remetente}}", hint: "Quem assina — nome do remetente da campanha" },
  { token: "{{empresa}}", hint: "Nome da sua empresa" },
  { token: "{{cidade}}", hint: "Cidade do contato" },
].map(({ token, hint }) => ({ label: token, value: token, hint }));
