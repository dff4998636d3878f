/** What a stage does by itself: the words for it, and how its editor shows the stored actions. One file for client and gateway. */
import type { StageActionJson, StageRuleJson } from "#schema/acompanhamento/acompanhamento_pb.js";

/** What customers can be told; `evento` is the event whose message template is sent. */
export const customerMessages = [
  { value: "vendas.pedido.confirmado", evento: "vendas.pedido.confirmado", text: "Pedido confirmado" },
  { value: "vendas.pedido.pronto", evento: "vendas.pedido.pronto", text: "Pronto para retirar" },
  { value: "vendas.pedido.enviado", evento: "vendas.pedido.enviado", text: "Saiu para entrega" },
  { value: "vendas.pedido.novo_prazo", evento: "vendas.pedido.novo_prazo", text: "Novo prazo de entrega" },
  {
    value: "vendas.orcamento.enviado",
    evento: "vendas.orcamento.enviado",
    text: "Orçamento com o link para responder",
  },
];
export const customerMessage = (value = "") =>
  customerMessages.find((option) => option.value === value) ?? customerMessages[0];

export const noticeChannels = [
  { flag: "porEmail", label: "E-mail", channel: "CHANNEL_EMAIL", integrationChannel: 4 },
  { flag: "porWhatsapp", label: "WhatsApp", channel: "CHANNEL_WHATSAPP", integrationChannel: 1 },
] as const;

export const triggers = [
  { value: "ON_ENTER", text: "Ao entrar na etapa" },
  { value: "DAYS_IN_STAGE", text: "Depois de dias na etapa" },
];
/** Time of day at which a timed rule runs that names none. */
export const USUAL_TIME = "09:00";

/** A rule with its actions as the editor shows them. */
export interface EditedRule extends StageRuleJson {
  avisaCliente: boolean;
  mensagem: string;
  porEmail: boolean;
  porWhatsapp: boolean;
  avisaVendedor: boolean;
  /** The stage to which the document goes; empty: it stays. */
  moverPara: string;
}

export function editedRule(rule: StageRuleJson): EditedRule {
  const actions = rule.actions ?? [];
  const notice = actions.find(({ type, onlySeller }) => type === "NOTIFY" && !onlySeller);
  return {
    ...rule,
    avisaCliente: Boolean(notice),
    mensagem: notice?.message ?? "",
    porEmail: Boolean(notice?.channels?.includes("CHANNEL_EMAIL")),
    porWhatsapp: Boolean(notice?.channels?.includes("CHANNEL_WHATSAPP")),
    avisaVendedor: actions.some(({ type, onlySeller }) => type === "NOTIFY" && onlySeller),
    moverPara: actions.find(({ type }) => type === "MOVE")?.stageId ?? "",
  };
}

/** Messages come before the move, so that they name the stage that the document has reached. */
export function storedRule({
  avisaCliente,
  mensagem,
  porEmail,
  porWhatsapp,
  avisaVendedor,
  moverPara,
  ...rule
}: EditedRule): StageRuleJson {
  const flags = { porEmail, porWhatsapp };
  const channels = noticeChannels.filter(({ flag }) => flags[flag]).map(({ channel }) => channel);
  const actions: StageActionJson[] = [];
  if (avisaCliente) actions.push({ type: "NOTIFY", message: customerMessage(mensagem).value, channels });
  if (avisaVendedor) actions.push({ type: "NOTIFY", onlySeller: true });
  if (moverPara) actions.push({ type: "MOVE", stageId: moverPara });
  return { ...rule, actions };
}
