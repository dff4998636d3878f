/** What a customer can answer to a quote, and how the answer reads afterwards. */
import type { RespostaClienteInfoJson, RespostaClienteJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "@/core/format/dates";

export interface AnswerAction {
  resposta: RespostaClienteJson;
  text: string;
  icon: string;
  title: string;
  help: string;
  button: string;
  /** Caption of the message field; missing: none. */
  message?: string;
  /** What he chooses from; the first is chosen at the start, but for the reasons of a decline. */
  options?: string[];
  optionsCaption?: string;
}

export const DECLINE = "RESPOSTA_CLIENTE_RECUSADO";

export const answerActions: AnswerAction[] = [
  {
    resposta: "RESPOSTA_CLIENTE_APROVADO",
    text: "Aprovar orçamento",
    icon: "ri-check-line",
    button: "Aprovar",
    title: "Aprovar orçamento",
    help: "A empresa recebe a sua aprovação e combina com você os próximos passos.",
    message: "Recado para a empresa (opcional)",
  },
  {
    resposta: "RESPOSTA_CLIENTE_AJUSTE",
    text: "Pedir um ajuste",
    icon: "ri-edit-line",
    button: "Enviar pedido",
    title: "O que deve mudar?",
    help: "Quantidade, item, prazo, forma de pagamento: escreva como preferir.",
    message: "Seu pedido",
  },
  {
    resposta: "RESPOSTA_CLIENTE_CONVERSA",
    text: "Quero conversar",
    icon: "ri-chat-3-line",
    button: "Pedir conversa",
    title: "Quando podemos falar com você?",
    help: "A empresa confirma o horário.",
    message: "Assunto (opcional)",
    optionsCaption: "Melhor horário",
    options: ["Hoje à tarde", "Amanhã de manhã", "Amanhã à tarde", "Esta semana, em qualquer horário"],
  },
  {
    resposta: "RESPOSTA_CLIENTE_MAIS_PRAZO",
    text: "Preciso de mais prazo",
    icon: "ri-calendar-line",
    button: "Pedir prazo",
    title: "De quanto tempo você precisa?",
    help: "Se a empresa estender a validade, você recebe um aviso.",
    message: "Recado (opcional)",
    optionsCaption: "Mais prazo",
    options: ["Mais 3 dias", "Mais 7 dias", "Mais 15 dias", "Mais 30 dias"],
  },
  {
    resposta: DECLINE,
    text: "Não vou seguir",
    icon: "ri-close-line",
    button: "Enviar",
    title: "Por que não vai seguir?",
    help: "Sua resposta ajuda a empresa a melhorar.",
    message: "Quer dizer mais alguma coisa? (opcional)",
    optionsCaption: "Motivo",
    options: [
      "Preço acima do esperado",
      "Fechei com outra empresa",
      "Prazo de entrega longo",
      "Desisti da compra",
      "Outro motivo",
    ],
  },
];

/** Nothing where nobody has answered: the first value of the list is no answer. */
export function answerBanner({
  resposta,
  respondidoEm,
  nome,
  mensagem = "",
  opcao = "",
}: RespostaClienteInfoJson = {}): { title: string; text: string } | undefined {
  const date = formatDatetime(respondidoEm, "DD/MM, HH:mm");
  switch (resposta) {
    case undefined:
    case "RESPOSTA_CLIENTE_UNSPECIFIED":
      return undefined;
    case "RESPOSTA_CLIENTE_APROVADO":
      return {
        title: "Você aprovou este orçamento",
        text: `Aprovado em ${date}${nome ? `, por ${nome}` : ""}. A empresa vai entrar em contato para combinar os próximos passos.`,
      };
    case "RESPOSTA_CLIENTE_AJUSTE":
      return {
        title: "Pedido de ajuste enviado",
        text: `Em ${date}: “${mensagem}”. A empresa vai revisar e enviar a nova versão por este mesmo link.`,
      };
    case "RESPOSTA_CLIENTE_CONVERSA":
      return {
        title: "Pedido de conversa enviado",
        text: `Em ${date}: ${opcao}. A empresa vai confirmar o horário com você.`,
      };
    case "RESPOSTA_CLIENTE_MAIS_PRAZO":
      return {
        title: "Pedido de mais prazo enviado",
        text: `Em ${date}: ${opcao}. Se a validade for estendida, você recebe o aviso com a nova data.`,
      };
    default:
      return {
        title: "Você informou que não vai seguir",
        text: `Em ${date}${opcao ? ` (${opcao})` : ""}. Se mudar de ideia, é só falar com a empresa.`,
      };
  }
}
