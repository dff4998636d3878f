/*
 * Checks how the built-in model understands typed Portuguese. Questions go through `toolFor` to a
 * tool and through `argumentsIn` to its subject, lists of items go through `wantedLines`, and
 * names are compared by `isSameThing`. All cases run on plain strings, without a context or stored
 * records, so they cover the choice and the parsing but not what a tool answers.
 */
import { expect, it } from "vitest";
import { argumentsIn, toolFor, tools, wantedLines } from "./tools.ts";
import { isSameThing } from "./words.ts";

// The third value is optional: left out, the subject is not checked, while "" demands that none is
// found. Many rows guard a choice between overlapping patterns. In "Preço da gasolina",
// `busca_produto` matches the 5 letters of "Preço" and `combustiveis` the 8 of "gasolina", so the
// latter wins.
it.each([
  ["Quanto vendemos hoje?", "vendas_resumo"],
  ["qual o faturamento do mês", "vendas_resumo"],
  ["Quais os produtos mais vendidos?", "produtos_mais_vendidos"],
  ["Quais pedidos estão em aberto?", "pedidos_abertos"],
  ["orçamentos pendentes", "orcamentos_abertos"],
  ["O que a Letícia Alves Toledo comprou?", "compras_do_cliente", "Letícia Alves Toledo"],
  ["Quanto vendemos para a Padaria Aurora?", "compras_do_cliente", "Padaria Aurora"],
  ["Últimos pedidos do Mateus Oliveira", "compras_do_cliente", "Mateus Oliveira"],
  ["Quanto custa café?", "busca_produto", "café"],
  ["Quanto custam as redes?", "busca_produto", "redes"],
  ["Qual o preço do pão de queijo?", "busca_produto", "pão de queijo"],
  ["tem caneca lua em estoque?", "busca_produto", "caneca lua"],
  ["O que está sem estoque?", "produtos_sem_estoque"],
  ["O que está em promoção?", "produtos_em_promocao"],
  ["Faça um resumo do cliente Letícia Alves Toledo", "busca_cliente", "Letícia Alves Toledo"],
  ["Qual o telefone da Padaria Aurora?", "busca_cliente", "Padaria Aurora"],
  ["O que está anotado sobre Padaria Aurora?", "observacoes_do_cliente", "Padaria Aurora"],
  ["Quanto a Letícia Alves Toledo está devendo?", "clientes_devendo", "Letícia Alves Toledo"],
  ["A padaria aurora deve alguma coisa?", "clientes_devendo", "padaria aurora"],
  ["Quem está devendo?", "clientes_devendo", ""],
  ["Clientes inadimplentes", "clientes_devendo", ""],
  ["Quais são as contas a receber vencidas?", "clientes_devendo", ""],
  ["Quanto São Geraldo está devendo?", "clientes_devendo", "São Geraldo"],
  ["Quais são as contas a pagar vencidas?", "contas_a_pagar", ""],
  ["Quais contas a pagar vencem esta semana?", "contas_a_pagar", ""],
  ["O que temos a receber?", "contas_a_receber", ""],
  ["Quanto tenho a receber da Letícia?", "contas_a_receber", "Letícia"],
  ["Como está o financeiro?", "financeiro_resumo"],
  ["Mostre as últimas notas", "notas_recentes"],
  ["Alguma nota foi rejeitada?", "notas_rejeitadas"],
  ["Imprima o DANFE da nota 123", "abre_nota"],
  ["Quais relatórios existem?", "relatorios"],
  ["Preço da gasolina", "combustiveis"],
  ["Faça um orçamento de 4 redes para Mata Verde", "cria_orcamento"],
  ["Cadastre o cliente Ana Prado", "cria_cliente"],
])("%s", (question, name, busca?: string) => {
  const tool = toolFor(question, tools)!;
  expect(tool.name).toBe(name);
  if (busca !== undefined) expect(argumentsIn(tool, question).busca).toBe(busca);
});

// Each expected row is quantity, name and price, with 0 for a price that was not given. A string
// instead of rows is a part of the expected error message.
it.each([
  ["1,250 kg queijo", [[1.25, "queijo", 0]]],
  [
    "1,5 x mel, 2 cafés e 0,300 kg cera",
    [
      [1.5, "mel", 0],
      [2, "cafés", 0],
      [0.3, "cera", 0],
    ],
  ],
  [
    "3 x café 32,90\n2 x mel 20,50",
    [
      [3, "café", 32.9],
      [2, "mel", 20.5],
    ],
  ],
  [
    "3 café 32,90, 2 mel 20,50",
    [
      [3, "café", 32.9],
      [2, "mel", 20.5],
    ],
  ],
  ["0 x mel", "quantidade"],
  ["3 café\nmel", "quantidade"],
])("reads the wish %s", (text, expected) => {
  // Kept as a function, since `toThrow` must make the call itself to catch the error.
  const read = () => wantedLines(text).map(({ quantidade, nome, valor }) => [quantidade, nome, valor]);
  if (typeof expected === "string") expect(read).toThrow(expected);
  else expect(read()).toEqual(expected);
});

// Pairs with a shared word that still differ, such as "café" and "Cesta de café", matter as much
// as the matches: they keep a wrong product out of an order.
it.each([
  ["almofada lua", "Caneca Lua", false],
  ["caneca sol", "Caneca Lua", false],
  ["café", "Cesta de café", false],
  ["redes", "Rede de algodão", true],
  ["cafés", "Café torrado em grãos 500 g", true],
  ["limões", "Limão taiti", true],
  ["Café torrado 500g", "Café torrado Serra 500 g", true],
])("%s as %s", (read, known, isSame) => expect(isSameThing(read, known)).toBe(isSame));
