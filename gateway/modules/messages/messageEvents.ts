/** The events about which customers are notified, with their variables and default texts. */
import type { EventTypeJson, VariableJson } from "#schema/message_template/message_template_pb.js";

/**
 * The name goes between the braces of a placeholder, the text is what users read when choosing it,
 * and the example stands in for a real value.
 */
type Variable = [name: string, text: string, example: string];

/**
 * Added to every event in `eventTypes`, as are those of the company, so the events below don't
 * repeat them.
 */
const customer: Variable[] = [["cliente.nome", "Nome do cliente", "Mariana Prado"]];
const company: Variable[] = [
  ["empresa.nome", "Nome da empresa", "Empório Serra Azul"],
  ["empresa.telefone", "Telefone da empresa", "(31) 3221-5500"],
];
/**
 * Shared by the events about a sale. The deadlines below stand apart, because only some of those
 * events have one to tell.
 */
const order: Variable[] = [
  ["pedido.documento", "Tipo do documento", "Pedido"],
  ["pedido.numero", "Número do pedido", "1284"],
  ["pedido.valor", "Valor do pedido", "R$ 186,40"],
  ["pedido.link", "Link do pedido", "https://exemplo.com.br/pedido/1284"],
];
const validity: Variable[] = [["pedido.validade", "Validade do orçamento", "18/03/2026"]];
const delivery: Variable[] = [["pedido.prazo", "Prazo de entrega", "18/03/2026"]];
/**
 * The part after the dot matters for links: `systemText` makes an anchor out of a placeholder with
 * one word before `.link`, as in `cobranca.link`. A link variable named otherwise would stay plain
 * text in an e-mail.
 */
const charge: Variable[] = [
  ["cobranca.valor", "Valor da cobrança", "R$ 240,00"],
  ["cobranca.vencimento", "Vencimento", "10/03/2026"],
  ["cobranca.link", "Link de pagamento", "https://exemplo.com.br/pagar/7f3a"],
];
const note: Variable[] = [
  ["nota.numero", "Número da nota", "3051"],
  ["nota.valor", "Valor da nota", "R$ 186,40"],
  ["nota.link", "Link da nota", "https://exemplo.com.br/nota/3051"],
];
const appointment: Variable[] = [
  ["agenda.data", "Data", "18/03/2026"],
  ["agenda.hora", "Hora", "14:30"],
  ["agenda.servico", "Serviço", "Consulta"],
];

/**
 * An event with its default wording. Each placeholder in `subject` and `text` is one of its own
 * variables or one of those of customer and company; keep to that when changing a text.
 */
interface MessageEvent {
  id: string;
  name: string;
  group: string;
  /**
   * Only what is particular to the event. Not all of them need to appear in the default text; they
   * are also what users can choose from.
   */
  variables: Variable[];
  /**
   * Used for e-mail only; for other channels `systemText` gives an empty subject.
   */
  subject: string;
  /** The text, one paragraph in each line. */
  text: string;
}

/**
 * The texts hold no greeting and no signature, since `systemText` adds what suits each channel.
 * Every line should also read well when joined to the next by a space, as happens in a text
 * message. The order here is the order of `eventTypes`.
 */
export const messageEvents: MessageEvent[] = [
  {
    // A message from a user to one customer.
    id: "pessoas.contato",
    name: "Mensagem ao cliente",
    group: "Pessoas",
    variables: [["mensagem", "Texto da mensagem", "Sua encomenda chegou. Quer que a gente separe para você?"]],
    subject: "{{empresa.nome}}",
    text: "{{mensagem}}",
  },
  {
    id: "vendas.orcamento.enviado",
    name: "Orçamento enviado",
    group: "Vendas",
    variables: order,
    subject: "Seu orçamento {{pedido.numero}}",
    text: "O orçamento {{pedido.numero}}, de {{pedido.valor}}, está pronto.\nVeja e responda aqui: {{pedido.link}}",
  },
  {
    id: "vendas.orcamento.lembrete",
    name: "Orçamento perto do fim da validade",
    group: "Vendas",
    variables: [...order, ...validity],
    subject: "Seu orçamento {{pedido.numero}} vale até {{pedido.validade}}",
    text: "O orçamento {{pedido.numero}}, de {{pedido.valor}}, vale até {{pedido.validade}}.\nVeja e responda aqui: {{pedido.link}}",
  },
  {
    id: "vendas.orcamento.vencido",
    name: "Orçamento vencido",
    group: "Vendas",
    variables: [...order, ...validity],
    subject: "Seu orçamento {{pedido.numero}} venceu",
    text: "O orçamento {{pedido.numero}}, de {{pedido.valor}}, venceu em {{pedido.validade}}. Se ainda tiver interesse, fale com a gente.\nEle está aqui: {{pedido.link}}",
  },
  {
    id: "vendas.os.enviada",
    name: "Ordem de serviço enviada",
    group: "Vendas",
    variables: order,
    subject: "Sua ordem de serviço {{pedido.numero}}",
    text: "A ordem de serviço {{pedido.numero}}, de {{pedido.valor}}, está aqui: {{pedido.link}}",
  },
  {
    // A cart of the online store whose buyer has not paid yet; its link leads to the payment.
    id: "vendas.carrinho.enviado",
    name: "Carrinho guardado",
    group: "Vendas",
    variables: order,
    subject: "Seu carrinho está guardado",
    text: "O seu carrinho, de {{pedido.valor}}, está guardado, e a compra ainda não foi concluída.\nPara concluir, pague aqui: {{pedido.link}}",
  },
  {
    id: "vendas.pedido.confirmado",
    name: "Pedido confirmado",
    group: "Vendas",
    variables: [...order, ...delivery],
    subject: "Recebemos: {{pedido.documento}} {{pedido.numero}}",
    text: "Recebemos: {{pedido.documento}} {{pedido.numero}}, no valor de {{pedido.valor}}. Previsão de entrega: {{pedido.prazo}}.\nVeja aqui: {{pedido.link}}",
  },
  {
    id: "vendas.pedido.pronto",
    name: "Pedido pronto",
    group: "Vendas",
    variables: order,
    subject: "{{pedido.documento}} {{pedido.numero}}: tudo pronto",
    text: "{{pedido.documento}} {{pedido.numero}}: está tudo pronto. Já pode vir buscar.",
  },
  {
    id: "vendas.pedido.enviado",
    name: "Pedido saiu para entrega",
    group: "Vendas",
    variables: [...order, ...delivery],
    subject: "Seu pedido {{pedido.numero}} está a caminho",
    text: "O seu pedido {{pedido.numero}} saiu para entrega.\nAcompanhe aqui: {{pedido.link}}",
  },
  {
    id: "vendas.pedido.entregue",
    name: "Pedido entregue",
    group: "Vendas",
    variables: [...order, ...delivery],
    subject: "Seu pedido {{pedido.numero}} foi entregue",
    text: "O seu pedido {{pedido.numero}} foi entregue.\nVeja aqui: {{pedido.link}}",
  },
  {
    id: "vendas.pedido.nao_entregue",
    name: "Entrega não realizada",
    group: "Vendas",
    variables: [...order, ...delivery],
    subject: "Não conseguimos entregar o pedido {{pedido.numero}}",
    text: "Não conseguimos entregar o pedido {{pedido.numero}}. Fale com a gente para combinar outro momento.\nAcompanhe aqui: {{pedido.link}}",
  },
  {
    id: "vendas.pedido.novo_prazo",
    name: "Novo prazo de entrega",
    group: "Vendas",
    variables: [...order, ...delivery],
    subject: "Novo prazo: {{pedido.documento}} {{pedido.numero}}",
    text: "{{pedido.documento}} {{pedido.numero}} tem um novo prazo: {{pedido.prazo}}. Desculpe a mudança.",
  },
  {
    id: "vendas.contrato.aviso_reajuste",
    name: "Aviso de reajuste do contrato",
    group: "Vendas",
    variables: [
      ["contrato.numero", "Número do contrato", "1024"],
      ["contrato.valor_atual", "Valor atual", "R$ 310,00"],
      ["contrato.valor_novo", "Valor novo", "R$ 325,90"],
      ["contrato.reajuste", "Como foi calculado", "5%"],
      ["contrato.data", "Data do reajuste", "10/04/2027"],
    ],
    subject: "Reajuste do contrato {{contrato.numero}}",
    text: "A partir de {{contrato.data}}, o contrato {{contrato.numero}} passa de {{contrato.valor_atual}} para {{contrato.valor_novo}} ({{contrato.reajuste}}).",
  },
  {
    id: "vendas.pedido.recompra",
    name: "Lembrete de recompra",
    group: "Vendas",
    variables: [["produto.nome", "Produto", "Café torrado 500 g"]],
    subject: "Está na hora de repetir?",
    text: "Pelo seu último pedido, está na hora de repetir {{produto.nome}}. Quer que a gente prepare para você?",
  },
  {
    id: "financeiro.cobranca.link",
    name: "Link de pagamento",
    group: "Financeiro",
    variables: charge,
    subject: "Link de pagamento de {{cobranca.valor}}",
    text: "Este é o link para pagar {{cobranca.valor}}: {{cobranca.link}}",
  },
  {
    id: "financeiro.cobranca.vencimento",
    name: "Cobrança a vencer",
    group: "Financeiro",
    variables: charge,
    subject: "Vence em {{cobranca.vencimento}}: {{cobranca.valor}}",
    text: "Lembrete: {{cobranca.valor}} vence em {{cobranca.vencimento}}.\nPague por aqui: {{cobranca.link}}",
  },
  {
    id: "financeiro.cobranca.atraso",
    name: "Cobrança em atraso",
    group: "Financeiro",
    variables: charge,
    subject: "Pagamento em aberto de {{cobranca.valor}}",
    text: "Não encontramos o pagamento de {{cobranca.valor}}, vencido em {{cobranca.vencimento}}. Se já pagou, desconsidere.\nPara pagar agora: {{cobranca.link}}",
  },
  {
    id: "financeiro.convenio.consumo",
    name: "Consumo do convênio",
    group: "Financeiro",
    variables: [
      ["consumo.periodo", "Período", "01/03/2026 a 31/03/2026"],
      ["consumo.valor", "Total consumido", "R$ 480,00"],
      ["consumo.lista", "Vendas do período", "12/03/2026 · Pedido Nº 1284 · R$ 200,00"],
    ],
    subject: "Seu consumo de {{consumo.periodo}}: {{consumo.valor}}",
    text: "Este é o consumo do convênio de {{consumo.periodo}}, no total de {{consumo.valor}}:\n{{consumo.lista}}",
  },
  {
    id: "fiscal.nota.emitida",
    name: "Nota fiscal emitida",
    group: "Fiscal",
    variables: note,
    subject: "Nota fiscal {{nota.numero}}",
    text: "A nota fiscal {{nota.numero}}, de {{nota.valor}}, foi emitida.\nBaixe aqui: {{nota.link}}",
  },
  {
    id: "agenda.compromisso.lembrete",
    name: "Lembrete de horário",
    group: "Agenda",
    variables: appointment,
    subject: "Seu horário em {{agenda.data}}",
    text: "Seu horário de {{agenda.servico}} é em {{agenda.data}}, às {{agenda.hora}}. Se não puder, avise a gente.",
  },
  {
    id: "agenda.compromisso.remarcado",
    name: "Horário remarcado",
    group: "Agenda",
    variables: appointment,
    subject: "Seu horário mudou para {{agenda.data}}",
    text: "Seu horário de {{agenda.servico}} mudou: agora é em {{agenda.data}}, às {{agenda.hora}}. Se não puder, avise a gente.",
  },
  {
    id: "agenda.compromisso.cancelado",
    name: "Horário cancelado",
    group: "Agenda",
    variables: appointment,
    subject: "Seu horário em {{agenda.data}} foi cancelado",
    text: "Seu horário de {{agenda.servico}}, em {{agenda.data}}, às {{agenda.hora}}, foi cancelado. Para marcar outro, fale com a gente.",
  },
];

/**
 * Turns a tuple into the form of the schema: the name `nota.numero` becomes the expression
 * `{{nota.numero}}`, ready to be put into a text.
 */
const toVariable = ([name, text, example]: Variable): VariableJson => ({ text, expression: `{{${name}}}`, example });

/**
 * The events without their default texts, built once when the module loads. An event's own
 * variables come first, then the general ones: the cart has four of its own and seven in all.
 */
export const eventTypes: EventTypeJson[] = messageEvents.map(({ id, name, group, variables }) => ({
  id,
  name,
  group,
  variables: [...variables, ...customer, ...company].map(toVariable),
}));

/**
 * Gives undefined for an id that is not in the list, so callers must be ready for an unknown
 * event.
 */
export const eventOf = (id = ""): EventTypeJson | undefined => eventTypes.find((event) => event.id === id);

/** The default text of an event for a channel. */
export function systemText({ subject, text }: MessageEvent, channel: string): { subject: string; content: string } {
  // Each line becomes a paragraph or a sentence, depending on the channel. The placeholders stay
  // in the result; filling them in is left to the caller.
  const lines = text.split("\n");
  // For e-mail the text becomes HTML. A line such as `Baixe aqui: {{nota.link}}` keeps its words,
  // and the placeholder ends up twice, as the target of the link and as its visible text.
  if (channel === "CHANNEL_EMAIL") {
    // Some mail programs do not turn an address into a link.
    const linked = lines.map((line) => line.replace(/\{\{(\w+\.link)\}\}/g, '<a href="{{$1}}">{{$1}}</a>'));
    // Greeting and signature are added after the links are made, as paragraphs of their own; a
    // text of two lines gives four.
    const paragraphs = ["Olá, {{cliente.nome}}!", ...linked, "{{empresa.nome}}"];
    return { subject, content: paragraphs.map((line) => `<p>${line}</p>`).join("") };
  }
  // Kept to a single line without a greeting, as length costs in this channel. The company's name
  // comes first because there is no subject or signature to tell who writes.
  if (channel === "CHANNEL_SMS") return { subject: "", content: `{{empresa.nome}}: ${lines.join(" ")}` };
  // All remaining channels, WhatsApp among them, get plain text with a blank line between
  // paragraphs. Links stay as they are, without markup.
  return { subject: "", content: ["Olá, {{cliente.nome}}!", ...lines, "Equipe {{empresa.nome}}."].join("\n\n") };
}
