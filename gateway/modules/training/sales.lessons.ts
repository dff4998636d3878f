/*
 * Lessons that take a sale from the quote to the order and its payment, as data for the training
 * module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * Answers are stored by lesson id alone, without the module's code, so an id must be unique across
 * all modules. The prefix sees to that: "vendas.receber" here and "financeiro.receber" in the
 * finance lessons would otherwise share one answer.
 */
const module: LessonModule = {
  code: "vendas",
  title: "Vendas",
  order: 30,
  lessons: [
    {
      id: "vendas.orcamento",
      title: "Enviar um orçamento ao cliente",
      summary: "O cliente abre o orçamento por um link, no celular ou no computador, e responde por lá.",
      instructions: [
        'Clique em "Incluir", escolha o cliente e acrescente os produtos ou serviços.',
        "Salve com Ctrl+S.",
        'Clique em "Enviar" e escolha o e-mail ou o WhatsApp do cliente.',
      ],
      route: "/orcamentos",
      permission: "vendas.orcamento.cria",
    },
    {
      id: "vendas.aprovar",
      title: "Transformar o orçamento em pedido",
      summary: "Os itens, os preços e as condições passam para o pedido. Nada é digitado de novo.",
      instructions: [
        "Abra o orçamento que o cliente aceitou.",
        'Clique em "Criar pedido" e confira a data de entrega.',
        "O orçamento guarda o link para o pedido que nasceu dele.",
      ],
      route: "/orcamentos",
      permission: "vendas.orcamento.consulta",
    },
    {
      id: "vendas.receber",
      title: "Receber um pedido",
      summary: "À vista, parcelado ou em mais de uma forma: o financeiro recebe tudo pronto.",
      instructions: [
        "Abra o pedido e confira os itens e o total.",
        'Clique em "Receber" e informe cada forma de pagamento.',
        'Depois de fechado, "Emitir nota" faz a nota fiscal do pedido.',
      ],
      route: "/pedidos",
      permission: "vendas.pedido.altera",
    },
  ],
};
/**
 * Order 30 places this module right after "cadastros" with 20, whose registers a quote draws on.
 */
export default module;
