/*
 * Lessons on selling, correcting a sale and opening or closing the till, as data for the training
 * module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * The three lessons share one page and one permission, so a user sees all of them or none. The
 * share of this module thus moves in thirds: with one completed and one skipped, 2 of 3 gives
 * about 66.7 percent.
 */
const module: LessonModule = {
  code: "caixa",
  title: "Caixa",
  order: 40,
  lessons: [
    {
      id: "caixa.venda",
      title: "Fazer uma venda no caixa",
      summary: "O leitor de código de barras, o nome ou o código: qualquer um inclui o produto.",
      instructions: [
        "Passe o produto no leitor, ou digite parte do nome e escolha na lista.",
        "Para vender mais de um, digite a quantidade antes, como 3*, e depois o produto.",
        'Aperte F2 para "Receber", escolha a forma de pagamento e aperte Enter.',
      ],
      route: "/pdv",
      permission: "vendas.pdv.consulta",
    },
    {
      id: "caixa.corrigir",
      title: "Corrigir uma venda em andamento",
      summary: "Um item a mais ou a venda inteira: nada precisa ser refeito do começo.",
      instructions: [
        "Escolha o item e aperte F8 para cancelar só ele.",
        "Aperte F7 para cancelar a venda toda.",
        "Com F4, o cupom sai de novo na impressora.",
      ],
      route: "/pdv",
      permission: "vendas.pdv.consulta",
    },
    {
      id: "caixa.dinheiro",
      title: "Abrir e fechar o caixa",
      summary: "Com o fundo de troco e as retiradas anotados, o fechamento confere o que deve haver na gaveta.",
      instructions: [
        'Aperte F6 para ver as "Funções" e escolha "Abrir caixa". Informe o fundo de troco.',
        'Anote em "Sangria" o que sai da gaveta e em "Suprimento" o que entra.',
        'No fim do turno, escolha "Fechar caixa", conte o dinheiro e informe os valores.',
      ],
      route: "/pdv",
      permission: "vendas.pdv.consulta",
    },
  ],
};
/**
 * Order 40 places this module between "vendas" with 30 and "estoque" with 50.
 */
export default module;
