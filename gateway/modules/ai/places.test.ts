/*
 * Checks that free text, tables and pictures sent to the AI endpoints come back as orders,
 * purchase orders, bills and product suggestions tied to the company's own records. The setup
 * creates one company with an AI connection, a product and a customer, and the tests share them.
 * Each test posts through the same helper as the same user and compares the parts of the answer it
 * cares about.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { SugestaoFiscalJson } from "#schema/produto/ai_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { prepareData } from "../../core/starting.ts";
import { drawPicture, findPicture, searchPictures } from "../files/pictureBank.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * Reads shop and ana only when called, so it can be defined before beforeAll fills them.
 */
const ask = <T>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  await prepareData(shop.store);
  ana = shop.as("loja.admin");
  // Goes in before any AI call, since askAi refuses when no connection is found. With a played key
  // it runs each function's own play instead of calling a provider.
  await ask("/integrations", {
    integration: {
      service: "openai",
      authenticationType: "AUTHENTICATION_TYPE_BEARER",
      clientId: playedKey(ana.store, "openai"),
    },
  });
  ana
    .records(ProdutoSchema)
    .create(
      { nome: "Café torrado Serra 500 g", un: "PC", situacao: "ATIVO", valorUnitario: 34.5, categoriaNome: "Cafés" },
      "cafe",
    );
  ana.records(PersonSchema).create({ name: "Padaria Aurora", cpfCnpj: "11222333000181" }, "aurora");
});
afterAll(() => shop.close());

it("reads a customer's wish with his own prices, and names what the register does not know", async () => {
  const texto = "Cliente: Padaria Aurora\n3 x café torrado Serra 32,90\n2 parafusos sextavados";
  const { pedido, avisos } = await ask<{ pedido: PedidoJson; avisos: string[] }>("/pedidos/le-documento-ia", { texto });
  expect(pedido.pessoa).toMatchObject({ id: "aurora" });
  // The price written in the text wins over the register: 32,90 becomes 32.9, although the product
  // costs 34.5. The unknown item keeps its name and quantity.
  expect(pedido.produtos).toMatchObject([
    { produtoId: "cafe", quantidade: 3, valorUnitario: 32.9 },
    { nome: "parafusos sextavados", quantidade: 2 },
  ]);
  expect(avisos.join()).toContain("parafusos sextavados");
});

it("reads what somebody brings for repair, and which of the company's services he asks for", async () => {
  ana.records(ServicoSchema).create({ nome: "Troca de tela", situacao: "ATIVO", valorUnitario: 189.9 }, "tela");
  const texto =
    "Cliente: Padaria Aurora\nAparelho: Celular\nModelo: A54\nDefeito: tela trincada\n1 troca de tela\n2 café torrado Serra";
  const { pedido, avisos } = await ask<{ pedido: PedidoJson; avisos?: string[] }>("/pedidos/le-documento-ia", {
    texto,
  });
  // The text gives no prices, so 189.9 can only come from the service created above.
  expect(pedido).toMatchObject({
    os: { tipoObjetoNome: "Celular", modelo: "A54", defeitoReclamado: "tela trincada" },
    servicos: [{ servicoId: "tela", quantidade: 1, valorUnitario: 189.9 }],
    produtos: [{ produtoId: "cafe", quantidade: 2 }],
  });
  // The list of warnings may be left out of the answer when there are none.
  expect(avisos ?? []).toEqual([]);
});

it("reads a supplier's offer from a table, and bills with their days", async () => {
  // Semicolons part the columns, because the comma is the decimal sign in 21,40.
  const planilha = Buffer.from("Produto;Quantidade;Preço\nCafé torrado Serra;10;21,40\n").toString("base64");
  const { purchaseOrder } = await ask<{ purchaseOrder: PurchaseOrderJson }>("/purchase-orders/read-document", {
    planilha,
    nomeArquivo: "oferta.csv",
  });
  // The total follows from the row: 10 × 21.4 = 214.
  expect(purchaseOrder).toMatchObject({
    totalAmount: 214,
    items: [{ productId: "cafe", quantity: 10, unitPrice: 21.4 }],
  });
  const { contas } = await ask<{ contas: ContasJson[] }>("/contas/le-documento-ia", {
    texto: "Energia elétrica 12/01/2027 R$ 1.350,90",
  });
  // The date is read day first, so 12/01/2027 is 12 January, and 1.350,90 becomes 1350.9. The
  // pattern fixes only the start, so a time may follow.
  expect(contas).toMatchObject([
    { descricao: "Energia elétrica", valor: 1350.9, vencimento: expect.stringMatching(/^2027-01-12/) },
  ]);
});

it("finds the tax code by the product's words, knows its own pictures, and says when it knows none", async () => {
  const { sugestoes } = await ask<{ sugestoes: SugestaoFiscalJson[] }>("/produtos/ia/fiscal", { ids: ["cafe"] });
  expect(sugestoes[0].ncm?.codigo).toMatch(/^0901/);
  const [scene] = searchPictures("café");
  // Sends a picture drawn from the bank itself, so the expected name is known: the title of its
  // scene.
  const { produto } = await ask<{ produto: { nome: string } }>("/produtos/ia/foto", {
    imagem: drawPicture(findPicture(scene.id)!).toString("base64"),
    mimeType: "image/png",
  });
  expect(produto.nome).toBe(scene.title);
  expect(await outcome(ask("/produtos/ia/foto", { imagem: "aGVsbG8=", mimeType: "image/png" }))).toContain(
    "não reconheceu",
  );
});
