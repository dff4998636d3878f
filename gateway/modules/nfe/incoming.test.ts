/*
 * Drives notes from suppliers through the real routes: the company "maker" issues a note, and
 * "shop" receives, accepts, returns or refuses it, with a simulated authority between them that
 * can be switched to silent, slow or down. Imports without names are here for the rules that they
 * register. Both companies share one store, set up once and not emptied between tests, so stock,
 * accounts and debts of earlier tests remain. Tests therefore use products of their own, compare
 * with a value taken before, or remove what would disturb later ones. sendNote makes the usual
 * note, purchase also accepts it, and fileOf signs XML that a test has rewritten. Many tests end
 * by asking moneyFaults whether the books still agree.
 */
import "../../core/zone.ts";
import "../cash/statement.rules.ts";
import "../policies/returns.rules.ts";
import "../products/products.rules.ts";
import "./documents.rules.ts";
import "./emission.rules.ts";
import "./incoming.rules.ts";
import "./nfe.rules.ts";
import "./returns.rules.ts";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CfopEntradaSchema } from "#schema/cfopentrada/cfopentrada_pb.js";
import { ExtratoLancamentoSchema } from "#schema/conciliacao/conciliacao_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { OrgGroupSchema } from "#schema/org/org_group_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { today } from "../../../src/core/money/days.ts";
import { fromCents, sum } from "../../../src/core/money/money.ts";
import { UNDONE } from "../../../src/modules/nfe/shared/acceptedOn.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { findRoute } from "../../core/routes.ts";
import { startClock } from "../../core/starting.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { earnings } from "../cash/earnings.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { codeId } from "../tax/shared/standard.ts";
import { installCertificate, signerOf } from "../settings/shared/installedCertificate.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { renegotiateTitles } from "../titles/shared/gather.ts";
import { bookPayment, keepTitle, titles, titlesOf } from "../titles/shared/titles.ts";
import { signedPart } from "./document.ts";
import { readNote } from "./reading.ts";
import { expectNote } from "./shared/incoming.ts";
import { cancelledByIssuer } from "./shared/issuerCancelled.ts";
import { notes } from "./shared/notes.ts";
import { signatureOf } from "./shared/signature.ts";
import { situationBack } from "./shared/returns.ts";
import { CREDIT, owedBack } from "../titles/shared/owedBack.ts";

const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
  endCidadeCodigo: "3106200",
};
/**
 * Companies and notes name the city code differently. It is split off here so that notes can give
 * the same value under their own key, next to the rest of the address.
 */
const { endCidadeCodigo: endCidadeCod, ...place } = address;
/**
 * Counts in steps of 30 days from now: in30Days(2) is 60 days ahead.
 */
const in30Days = (times: number) => new Date(Date.now() + times * 30 * 86_400_000).toISOString();

let companies: TestCompanies;
/**
 * Calls a route as the administrator of the named company. Most routes answer with one note, hence
 * the default type; others pass their own.
 */
const ask = <T = { nfe: NfeJson }>(org: string, verb: string, path: string, body?: object) =>
  companies.call<T>(companies.as(`${org}.admin`), verb, path, body);

/** The file of a note that its supplier has written otherwise: he signs it, and the authority confirms what he has signed. */
function fileOf(xml: string): string {
  const id = /Id="(NFe\d{44})"/.exec(xml)![1]!;
  // Only the infNFe part is signed, with the certificate of "maker". What a test has changed in
  // the XML thus counts as written by the supplier.
  const signature = signatureOf(signedPart(xml, "infNFe"), id, signerOf(companies.as("maker.admin")));
  const digest = /<DigestValue>([^<]+)/.exec(signature)![1];
  // The protocol repeats the digest of what was signed, so the new one must go there as well:
  // otherwise signature and protocol would contradict each other, and the file would be refused.
  const signed = xml.replace(/<Signature.*<\/Signature>/s, signature).replace(/<digVal>[^<]*/, `<digVal>${digest}`);
  return Buffer.from(signed).toString("base64");
}

beforeAll(() => {
  const orgs = [
    ["maker", "12345678000195"],
    ["shop", "11444777000161"],
  ].map(([id, cpfCnpj]) => ({ id, name: id, cpfCnpj, ie: "0623079040081", simples: true, ...address }));
  companies = makeTestCompanies(orgs, findRoute);
  const [maker, shop] = [companies.as("maker.admin"), companies.as("shop.admin")];
  installCertificate(maker, pack([issue()]), "senha-a1");
  // This certificate carries the CNPJ of "shop" in its name, so that each company signs with one
  // of its own.
  installCertificate(shop, pack([issue({ name: "SHOP:11444777000161" })]), "senha-a1");
  for (const context of [maker, shop]) {
    // The margin of 35% explains the selling prices below: a cost of 10.00 becomes 13.50, and one
    // of 120.00 becomes 162.00. The settings are stored under the company's own id, by which tests
    // read them again.
    const config = newConfig();
    context.records(ConfigSchema).create(
      {
        ...config,
        nome: "Empresa",
        vendas: { ...config.vendas, margemLucroPadrao: 35 },
        dfe: { ...config.dfe, regimeTributario: "SIMPLES" },
      },
      context.orgId,
    );
  }
  // Goods need a place in which they can be stocked. One is created only if the company has none
  // yet.
  if (!shop.records(EstoqueSchema).list().length) shop.records(EstoqueSchema).create({ nome: "Loja" });
});
afterAll(() => companies.close());

/** From one company to the other: unless told otherwise, ten boxes at 120.00 in two instalments. */
async function sendNote(
  goods: object[] = [{ codigo: "Q1", produtoNomeNfe: "Queijo em caixa", un: "CX", quantidade: 10, valorUnitario: 120 }],
  instalments = [600, 600],
  more: object = {},
): Promise<NfeJson> {
  // Typed taxes make the notes independent of any tax rules of the company. An item given by a
  // test is spread last, so it can replace the tax code, the CFOP or the taxes.
  const taxes = { manual: true, icms: { origem: "0", cst: "102" }, pis: { cst: "49" }, cofins: { cst: "49" } };
  const { nfe } = await ask("maker", "POST", "/nfe", {
    nfe: {
      pessoa: { nome: "Shop", cpfCnpj: "11444777000161", endCidadeCod, ...place },
      naturezaOperacao: "VENDA",
      produtos: goods.map((item) => ({ ncm: "04069020", cfop: "5102", impostos: taxes, ...item })),
      ...more,
    },
  });
  // Instalments fall due after 30, 60 and more days, and are added one after the other to the
  // draft. An empty list makes a note without any, as for goods paid at once.
  for (const [index, valor] of instalments.entries())
    await ask("maker", "POST", "/nfe/duplicatas", {
      nfeId: nfe.id,
      duplicata: { valor, vencimento: in30Days(index + 1) },
    });
  // Issued last, when goods and instalments are complete. The answer holds the access key by which
  // the other company fetches the note.
  return (await ask("maker", "POST", `/nfe/${nfe.id}/emitir`)).nfe;
}

/**
 * Sorted by due date, so that index 0 is the instalment due first, whatever order the store gives.
 */
const payablesOf = (id = "") =>
  titlesOf(companies.as("shop.admin"), "NFE_ENTRADA", id).toSorted((a, b) =>
    a.vencimento!.localeCompare(b.vencimento!),
  );

it("a note goes from its issuer to the buyer's stock and payables, once, and all the way back", async () => {
  const sent = await sendNote();
  // The first call finds the one new note, the second none. Importing the same note by its key
  // afterwards must give the stored record, not another one.
  expect(await ask("shop", "POST", "/nfe-entrada/consultar")).toEqual({ novas: 1 });
  expect(await ask("shop", "POST", "/nfe-entrada/consultar")).toEqual({ novas: 0 });
  const { nfe: again } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: sent.chave });
  const {
    nfeList: [note],
  } = await ask<{ nfeList: NfeJson[] }>("shop", "POST", "/nfe-entrada/list", {});
  expect(again.id).toBe(note.id);
  expect(note).toMatchObject({
    situacao: "PENDENTE",
    total: 1200,
    pessoa: { cpfCnpj: "12345678000195" },
    duplicatas: [{ valor: 600 }, { valor: 600 }],
  });
  // The protocol is emptied here and the XML file removed below, to see both come back from the
  // authority by a single query of the protocol.
  companies
    .as("shop.admin")
    .records(NfeSchema)
    .update(note.id!, { ...note, protocolo: "" });
  // What is missing comes from the authority: the protocol, and the XML that the disk has lost.
  const read = async () => (await ask("shop", "GET", `/nfe-entrada/${note.id}`)).nfe.xmlAutorizacao;
  const xml = await read();
  // Files lie in folders named by the third to sixth digit of the access key, which hold year and
  // month of issue.
  companies.store.files.remove(`notes/shop/received/${sent.chave!.slice(2, 6)}/${sent.chave}.xml`);
  expect((await ask("shop", "POST", `/nfe-entrada/${note.id}/protocolo`, {})).nfe.protocolo).toBe(sent.protocolo);
  expect([Boolean(xml), await read()]).toEqual([true, xml]);

  const shop = companies.as("shop.admin");
  const accept = {
    id: note.id,
    naturezaOperacao: "Compra para revenda",
    entradaAplicaCalculoVendaCusto: true,
    emitirEventoConfirmacao: true,
  };
  // Nothing may be accepted while an item has no product, unless the request allows creating it.
  // The refusal names the number of such items.
  expect(await outcome(ask("shop", "POST", "/nfe-entrada/aceitar", accept))).toContain("1 itens ainda não têm produto");
  const [item] = note.produtos!;
  // Ten boxes of twelve are 120 pieces, and a box at 120.00 makes a piece cost 10.00. Stock, cost
  // and price below all rest on this factor.
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
    nfeId: note.id,
    id: item.id,
    produto: { ...item, conversaoUn: "UN", conversaoFator: 12 },
  });

  // Acceptance mustn't depend on the authority. Two requests at the same time must have the effect
  // of one: 120 pieces in stock and two payables of 600, not 240 pieces and four payables.
  switchCounterpart(companies.store, "sefaz", { mode: "down" });
  const twice = await Promise.all(
    [1, 2].map(() => ask("shop", "POST", "/nfe-entrada/aceitar", { ...accept, cadastraNaoVinculados: true })),
  );
  // The supplier's CFOP 5102 becomes 1102, the buyer's side of the same sale. The item also
  // records that its nature came from the acceptance of the whole note.
  expect(twice[1].nfe).toMatchObject({
    situacao: "ACEITA",
    produtos: [{ cfop: "1102", custoUnitario: 10, entradaNaturezaDefinidaPor: "Definida no aceite da nota" }],
  });
  const report = (tipoRelatorio: string, listRequest: object) =>
    ask<{ response: { data: string } }>("shop", "POST", "/nfe/relatorio", { tipoRelatorio, listRequest });
  const { response } = await report("NfeAlteracaoPreco", { situacoes: ["ACEITA"] });
  // The report of changed prices shows the new one: 10.00 with 35% on top is 13.50.
  expect(JSON.parse(response.data).notas).toMatchObject([{ id: note.id, produtos: [{ vendaPrecoAvista: 13.5 }] }]);
  expect(await outcome(report("Outro", { ids: [note.id] }))).toContain("Não existe o relatório");
  const [product] = shop.records(ProdutoSchema).list();
  expect(product).toMatchObject({ un: "UN", quantidadeEstoqueTotal: 120, valorUnitario: 13.5, custoMedio: 10 });
  const payables = shop.records(ContasSchema).list({ match: { tipo: "pag" } });
  expect(payables.map(({ valor }) => valor)).toEqual([600, 600]);

  switchCounterpart(companies.store, "sefaz", { mode: "ok" });
  // Takes back stock and payables. The product that the acceptance has created remains, with a
  // quantity of 0, and is used again by the second acceptance.
  await ask("shop", "POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  expect(shop.records(ProdutoSchema).get(product.id!).quantidadeEstoqueTotal).toBe(0);
  expect(shop.records(ContasSchema).count({ match: { tipo: "pag" } })).toBe(0);

  // Taken for something else the second time.
  const { nfe: entered } = await ask("shop", "POST", "/nfe-entrada/aceitar", {
    ...accept,
    naturezaOperacao: "Compra para industrialização",
  });
  // The same goods bought for industry enter under 1101, and their returns below accordingly leave
  // under 5201 instead of 5202.
  expect(entered.produtos).toMatchObject([{ cfop: "1101" }]);
  expect(shop.records(ProdutoSchema).get(product.id!).quantidadeEstoqueTotal).toBe(120);
  // Two boxes go back, then six of the pieces.
  for (const [un, quantidadeDevolver, left] of [
    ["CX", 2, 96],
    ["UN", 6, 90],
  ] as const) {
    const { nfe: back } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", {
      ids: [note.id],
      force: true,
      itensADevolver: [{ id: item.id, un, quantidadeDevolver }],
    });
    // Amounts follow the unit that goes back: two boxes at 120.00 are 240, six pieces at 10.00 are
    // 60. Stock falls from 120 by 24 to 96, then by 6 to 90.
    expect(back).toMatchObject({ tipoOperacao: "s", total: un === "CX" ? 240 : 60, produtos: [{ cfop: "5201" }] });
    expect((await ask("shop", "POST", `/nfe/${back.id}/emitir`)).nfe.situacao).toBe("AUTORIZADA");
    expect(shop.records(ProdutoSchema).get(product.id!).quantidadeEstoqueTotal).toBe(left);
  }
  // Their seller gets the notes: what comes back with the return of the sale neither enters again nor is owed to a supplier.
  await ask("maker", "POST", "/nfe-entrada/consultar");
  const maker = companies.as("maker.admin");
  const {
    nfeList: [returned],
  } = await ask<{ nfeList: NfeJson[] }>("maker", "POST", "/nfe-entrada/list", {});
  const { nfe: paper } = await ask("maker", "POST", "/nfe-entrada/aceitar", {
    id: returned.id,
    naturezaOperacao: "Devolução de venda",
    entradaAplicaCalculoVendaCusto: true,
  });
  // For the seller the paper is a return of his sale. Accepting it tells him to make that return,
  // while the counts of products and payables stay at zero.
  expect(paper).toMatchObject({
    finalidadeEmissao: "dev",
    produtos: [{ cfop: "1201" }],
    eventos: [{ descricao: expect.stringContaining("Gere a devolução") }],
  });
  expect([maker.records(ProdutoSchema).count(), maker.records(ContasSchema).count({ match: { tipo: "pag" } })]).toEqual(
    [0, 0],
  );

  // 91 is one more than the 90 pieces that are left after both returns, so the limit holds across
  // units.
  const tooMuch = { ids: [note.id], force: true, itensADevolver: [{ id: item.id, un: "UN", quantidadeDevolver: 91 }] };
  expect(await outcome(ask("shop", "POST", "/nfe-entrada/gerar-devolucao", tooMuch))).toContain("restam 90 UN");
  bookPayment(shop, shop.records(ContasSchema).first({ match: { tipo: "pag" } })!.id!, { valor: 100 });
  // Undoing the acceptance would take out 120 pieces, of which 30 have left already. It is
  // refused, and the stock stays at 90.
  expect(await outcome(ask("shop", "POST", `/nfe-entrada/${note.id}/desfazer-aceite`))).toContain("tem uma devolução");
  expect(shop.records(ProdutoSchema).get(product.id!).quantidadeEstoqueTotal).toBe(90);
});

/** Ten boxes at 120.00 in two instalments, of which some go back. */
async function purchase() {
  const { chave } = await sendNote();
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  await ask("shop", "POST", "/nfe-entrada/aceitar", {
    id,
    naturezaOperacao: "Compra para revenda",
    cadastraNaoVinculados: true,
  });
  // Makes the return and issues it at once, as stock and debt move with the issued note. The
  // issued note is what cancelReturn and the search for credits need.
  const giveBack = async (quantidadeDevolver: number) => {
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", {
      ids: [id],
      force: true,
      itensADevolver: [{ id: item.id, un: "CX", quantidadeDevolver }],
    });
    return (await ask("shop", "POST", `/nfe/${nfe.id}/emitir`)).nfe;
  };
  // The payables are a copy from the moment of acceptance. Tests that want today's open amount
  // read the titles again by their ids.
  return { id, giveBack, payables: payablesOf(id) };
}
const cancelReturn = ({ id }: NfeJson) =>
  ask("shop", "POST", `/nfe/${id}/cancelar`, { motivoCancelamento: "Mercadoria ficou na loja" });

it("goods that go back bear the taxes that their supplier has charged, also on the freight that stays paid", async () => {
  // 18% are charged on goods of 1000 and freight of 100. Two of ten units bear a fifth of that
  // base, 220, and a tax of 39.60, though the return itself is worth only 200: the freight isn't
  // given back.
  const impostos = { manual: true, icms: { origem: "0", cst: "900", aliquota: 18 } };
  const goods = { codigo: "F1", produtoNomeNfe: "Tinta", un: "LT", quantidade: 10, valorUnitario: 100, impostos };
  const { chave } = await sendNote([goods], [1100], { valorFrete: 100 });
  const { nfe: note } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const accept = { id: note.id, naturezaOperacao: "Compra para revenda", cadastraNaoVinculados: true };
  await ask("shop", "POST", "/nfe-entrada/aceitar", accept);
  const itensADevolver = [{ id: note.produtos?.[0]?.id, un: "LT", quantidadeDevolver: 2 }];
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [note.id], itensADevolver });
  expect(nfe).toMatchObject({ total: 200, produtos: [{ impostos: { icms: { baseValor: 220, valor: 39.6 } } }] });
});

it("goods that go back are no longer owed to their supplier, and he owes what was paid for them", async () => {
  const shop = companies.as("shop.admin");
  // All postings of the company, booked when they arise and not when they are paid. As earlier
  // tests have left postings, only the difference to the result before counts.
  const result = () =>
    sum(
      Array.from(
        earnings(shop, { start: new Date(0), end: new Date("2100"), isCash: false, currency: "BRL" }),
        ({ amount }) => fromCents(amount),
      ),
    );
  const before = result();
  const { id, giveBack, payables } = await purchase();
  // The order of the subtraction turns costs into a positive number: a purchase of 1200 lowers the
  // result by 1200.
  const spent = () => before - result();
  const open = () => payables.map((title) => titles(shop).get(title.id!).valorAberto ?? 0);
  const credits = () =>
    titles(shop)
      .list({ match: { tipo: "rec", situacao: "PENDENTE" } })
      .map(({ valor, pessoaCpfCnpj }) => [valor, pessoaCpfCnpj]);

  await giveBack(2);
  // Two boxes are worth 240, which comes off the first instalment: 360 and 600 are left, no credit
  // arises, and 960 were spent.
  expect([open(), credits(), spent()]).toEqual([[360, 600], [], 960]);
  // Booked without an amount, the payment settles the 360 that are still open.
  bookPayment(shop, payables[0].id!, {});
  expect(await outcome(ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`))).toContain("tem uma devolução");
  const rest = await giveBack(8);
  // Eight boxes are worth 960. The second instalment takes 600 of it, and the other 360, which
  // were paid already, become a claim against the supplier. Nothing is spent in the end.
  expect([open(), credits(), spent()]).toEqual([[0, 0], [[360, "12345678000195"]], 0]);
  expect(rest.eventos!.map(({ descricao }) => descricao).join()).toMatch(
    /600,00 a menos na conta a pagar nº \d+, R\$.360,00 a receber do fornecedor/,
  );
  expect(moneyFaults(shop)).toEqual([]);
  // Cancelling the second return restores just its share: the instalment of 600 is open again and
  // the claim is gone, while the first return still counts.
  await cancelReturn(rest);
  expect([open(), credits(), spent()]).toEqual([[0, 600], [], 960]);
  expect(moneyFaults(shop)).toEqual([]);
});

it.each([
  ["", ""],
  ["whom the bank names ", "maker"],
])(
  "who pays a supplier %sa whole boleto, though goods of it went back, gets their price from him",
  async (_, named) => {
    const shop = companies.as("shop.admin");
    const { giveBack, payables } = await purchase();
    const back = await giveBack(2);
    const due = new Date().toISOString();
    // The due date moves to today, the day of the bank's line. The title is read again first,
    // because the copy in payables still holds the amounts from before the return.
    titles(shop).update(payables[0].id!, { ...titles(shop).get(payables[0].id!), vencimento: due });
    const { id: caixaId } = shop.records(CaixaSchema).create({ nome: `Banco ${named}`, tipo: "TIPO_CAIXA_BANCO" });
    // The bank has paid 600, though only 360 are open after the return. In the first case the line
    // doesn't name the supplier, in the second it does.
    const file = `Data;Histórico;Valor\n${today()};PAGTO BOLETO ${named && payables[0].pessoaNome};-600,00`;
    await ask("shop", "POST", "/conciliacao/importar", { caixaId, arquivo: Buffer.from(file).toString("base64") });
    const line = {
      lancamentoId: shop.records(ExtratoLancamentoSchema).first({ match: { caixaId } })!.id,
      descricao: "Boleto",
    };
    // Without a word from the user the line is refused, and he is told that 240 of it are for
    // goods that went back. The same request with mesmoDinheiro then goes through.
    expect(await outcome(ask("shop", "POST", "/conciliacao/lancar", line))).toMatch(
      /240,00 são de mercadorias devolvidas/,
    );
    await ask("shop", "POST", "/conciliacao/lancar", { ...line, mesmoDinheiro: "SIM" });
    // Of the 600 paid, 360 close the payable, and the remaining 240 become a claim against the
    // supplier, tied to the return.
    expect(titlesOf(shop, CREDIT, back.id!).map(({ valor }) => valor)).toEqual([240]);
    expect(titles(shop).get(payables[0].id!).situacao).toBe("QUITADO");
    expect(moneyFaults(shop)).toEqual([]);
  },
);

it("a supplier who sends the price of goods that went back gets his whole bill paid", async () => {
  const shop = companies.as("shop.admin");
  const former = await purchase();
  // Both instalments are paid before three boxes go back, so the whole 360 becomes a claim. It
  // must stay untouched by what follows.
  for (const { id, valor } of former.payables) bookPayment(shop, id!, { situacao: "EFETIVADO", valor });
  const owed = await former.giveBack(3);
  const { giveBack, payables } = await purchase();
  // One box of the second purchase goes back while its instalments are open: the first one falls
  // to 480.
  const back = await giveBack(1);
  const { id: caixaId } = shop.records(CaixaSchema).create({ nome: "Banco de trocas", tipo: "TIPO_CAIXA_BANCO" });
  const file = `Data;Histórico;Valor\n${today()};PIX RECEBIDO ${payables[0].pessoaNome};120,00`;
  await ask("shop", "POST", "/conciliacao/importar", { caixaId, arquivo: Buffer.from(file).toString("base64") });
  const lancamentoId = shop.records(ExtratoLancamentoSchema).first({ match: { caixaId } })!.id;
  const line = { lancamentoId, descricao: "Pix" };
  // If the supplier sends the 120 in cash, they can't also come off his bill. The user is told
  // that the instalment goes back to 600.
  expect(await outcome(ask("shop", "POST", "/conciliacao/lancar", line))).toMatch(/volta a ser de R\$\s600,00/);
  await ask("shop", "POST", "/conciliacao/lancar", { ...line, mesmoDinheiro: "SIM" });
  // The 120 received settle a claim of exactly that amount for the second return. The older claim
  // keeps its 360, and both instalments stand at 600 again.
  expect(titlesOf(shop, CREDIT, back.id!).map(({ valor, situacao }) => [valor, situacao])).toEqual([[120, "QUITADO"]]);
  expect(titlesOf(shop, CREDIT, owed.id!).map(({ valorAberto }) => valorAberto)).toEqual([360]);
  expect(payables.map(({ id }) => titles(shop).get(id!).valorAberto)).toEqual([600, 600]);
  expect(moneyFaults(shop)).toEqual([]);
});

it("what a supplier owes for goods that went back comes off his next bill, unless its instalments are less already", async () => {
  const shop = companies.as("shop.admin");
  // Earlier tests have left claims against the same supplier. They are settled first, so that the
  // 360 made below are the only ones.
  for (const { id } of owedBack(shop)) bookPayment(shop, id!, {});
  const former = await purchase();
  for (const { id } of former.payables) bookPayment(shop, id!, {});
  await former.giveBack(3);
  const { payables } = await purchase();
  const { id: formaPagamentoId } = shop.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" });
  // The flag is left out in the first call and set in the second, as by a user who has read the
  // notice and goes on.
  const pay = (withdrawnBefore?: boolean) =>
    ask<{ contas: ContasJson; pagamento: PagamentoJson }>("shop", "POST", "/contas/add-pagamento", {
      id: payables[0].id,
      pagamento: { valor: 600, formaPagamentoId },
      withdrawnBefore,
    });
  // The supplier owes 360, so of the instalment of 600 only 240 have to be paid. The first attempt
  // is refused with these numbers.
  expect(await outcome(pay())).toMatch(/deve à empresa R\$\s360,00.* pagar agora R\$\s240,00/);
  const { contas, pagamento } = await pay(true);
  // After consent the payment booked is 240 instead of the 600 typed. The claim of 360 covers the
  // rest, and nothing is owed back any more.
  expect([contas.situacao, pagamento.valor, owedBack(shop)]).toEqual(["QUITADO", 240, []]);
  // Both are owed again.
  const pagamentoId = contas.pagamentos!.find(({ valorDesconto }) => valorDesconto)!.id;
  const cancelled = { situacao: "CANCELADO", motivoCancelamento: "Ele já tinha devolvido" };
  await ask("shop", "POST", "/contas/update-pagamento", { id: contas.id, pagamentoId, pagamento: cancelled });
  const open = () => [
    titles(shop).get(contas.id!).valorAberto,
    ...owedBack(shop).map(({ valorAberto }) => valorAberto),
  ];
  expect(open()).toEqual([360, 360]);

  // Goods of 1200 with instalments of only 840: the supplier has taken off his debt of 360
  // himself. Accepting this note must settle the claim, or it would be used twice.
  const { chave } = await sendNote(undefined, [840]);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, naturezaOperacao: "Compra para revenda" });
  expect(open()).toEqual([360]);
  await ask("shop", "POST", `/nfe-entrada/${nfe.id}/desfazer-aceite`);
  // Undoing the acceptance brings the claim back beside the bill, which was not part of this note.
  expect(open()).toEqual([360, 360]);

  // He sends the same goods anew, which are dearer by now.
  const box = { codigo: "Q1", produtoNomeNfe: "Queijo em caixa", un: "CX", valorUnitario: 130, cfop: "5949" };
  // Three boxes went back. Two new ones leave the claim as it is, three settle it, although at 130
  // each they are worth 390 and not 360.
  for (const [quantidade, left] of [
    [2, [360, 360]],
    [3, [360]],
  ] as const) {
    const { chave: sent } = await sendNote([{ ...box, quantidade }], []);
    const { nfe: anew } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: sent });
    await ask("shop", "POST", "/nfe-entrada/aceitar", { id: anew.id, naturezaOperacao: "Bonificação" });
    expect(open()).toEqual(left);
  }
  expect(moneyFaults(shop)).toEqual([]);
});

it("who types the payment of a whole boleto, though goods of it went back, gets their price from the supplier", async () => {
  const shop = companies.as("shop.admin");
  const { giveBack, payables } = await purchase();
  const back = await giveBack(2);
  const { id: formaPagamentoId } = shop.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" });
  // Gives the outcome as text, "done" or the refusal, so that both attempts can be compared in the
  // same way.
  const pay = (valor: number) =>
    outcome(
      ask("shop", "POST", "/contas/add-pagamento", { id: payables[0].id, pagamento: { valor, formaPagamentoId } }),
    );
  // The limit is the instalment as billed, not the 360 still open: 601 is refused, 600 is taken.
  // The 240 beyond the open amount become a claim against the supplier.
  expect(await pay(601)).toContain("passa da dívida");
  expect(await pay(600)).toBe("done");
  expect(titles(shop).get(payables[0].id!)).toMatchObject({ situacao: "QUITADO" });
  expect(titlesOf(shop, CREDIT, back.id!).map(({ valor }) => valor)).toEqual([240]);
  expect(moneyFaults(shop)).toEqual([]);
});

it("goods that go back come off what isn't due yet: the last boleto was paid whole", async () => {
  const shop = companies.as("shop.admin");
  const { giveBack, payables } = await purchase();
  // The first instalment is three days overdue, in milliseconds of a day times three. Whoever gets
  // a boleto pays it whole, so the return mustn't reduce this one.
  titles(shop).update(payables[0].id!, { ...payables[0], vencimento: new Date(Date.now() - 3 * 864e5).toISOString() });
  await giveBack(2);
  // The 240 come off the second instalment instead, which isn't due yet.
  expect(payables.map(({ id }) => titles(shop).get(id!).valorAberto)).toEqual([600, 360]);
});

it("returnable bottles that go back were never charged, so as much is owed as before", async () => {
  // The three shares of the gas add up to 100. They must reach the product with the purchase, as
  // the last lines check.
  const composicaoGlp = { petroleo: 60, gasNacional: 30, gasImportado: 10 };
  const origensCombustivel = [{ importado: false, uf: "33", percentual: 100 }];
  const made = { codigoAnp: "210203001", composicaoGlp, origensCombustivel };
  const gas = { codigo: "G13", produtoNomeNfe: "Gás", un: "KG", quantidade: 40, valorUnitario: 82, ...made };
  const bottles = { codigo: "V13", produtoNomeNfe: "Vasilhame", un: "UN", quantidade: 40, valorUnitario: 120 };
  // The gas costs 40 × 82 = 3280, which is all that the instalment asks. The bottles, worth 4800
  // on paper, go under 5920 and are not charged.
  const { chave } = await sendNote([gas, { ...bottles, cfop: "5920" }], [3280]);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const nature = { naturezaOperacao: "Compra para revenda", cadastraNaoVinculados: true, somaParcelas: 3280 };
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, ...nature });
  // Returns units of one line, chosen by its position, and gives the CFOP used and what is open
  // afterwards on the only payable.
  const giveBack = async (item: number, quantidadeDevolver: number) => {
    const itensADevolver = [{ id: nfe.produtos![item]!.id, quantidadeDevolver }];
    const request = { ids: [nfe.id], force: true, itensADevolver };
    const { nfe: back } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", request);
    await ask("shop", "POST", `/nfe/${back.id}/emitir`);
    return [back.produtos![0]!.cfop, payablesOf(nfe.id)[0]!.valorAberto];
  };
  // 25 bottles go back under 5921 and the debt stays at 3280. One unit of gas under 5202 lowers it
  // by its price of 82 to 3198.
  expect(await giveBack(1, 25)).toEqual(["5921", 3280]);
  expect(await giveBack(0, 1)).toEqual(["5202", 3198]);
  // Who sells the gas on says what it is made of.
  const bought = companies
    .as("shop.admin")
    .records(ProdutoSchema)
    .first({ match: { nome: "Gás" } });
  expect(bought).toMatchObject({ composicaoGlp });
});

it("goods that their supplier did not take back are owed again", async () => {
  const { id, giveBack } = await purchase();
  // All ten boxes go back, so both instalments fall to zero before the supplier refuses to take
  // them.
  const back = await giveBack(10);
  const owed = () => sum(payablesOf(id).map(({ valorAberto }) => valorAberto));
  const itensADevolver = [{ id: back.produtos![0]!.id, un: "CX", quantidadeDevolver: 10 }];
  // The shop makes a return of its own return, which is an entry. As a draft it changes nothing
  // yet: the debt is still 0.
  const { nfe } = await ask("shop", "POST", "/nfe/gerar-devolucao", { ids: [back.id], itensADevolver });
  expect([nfe.tipoOperacao, owed()]).toEqual(["e", 0]);
  await ask("shop", "POST", `/nfe/${nfe.id}/emitir`);
  // With its issue the whole 1200 is owed again. Cancelling that entry makes the first return
  // count once more, and the debt is 0 again.
  expect(owed()).toBe(1200);
  await cancelReturn(nfe);
  expect([owed(), moneyFaults(companies.as("shop.admin"))]).toEqual([0, []]);
});

it("of opened boxes the pieces that are left go back, and nothing stays in stock", async () => {
  const shop = companies.as("shop.admin");
  // 13 boxes of twelve are 156 pieces. Seven pieces are no whole part of a box, so the fraction of
  // 7/12 must not leave a rest when the other 149 follow.
  const goods = { codigo: "B13", produtoNomeNfe: "Bala em caixa", un: "CX", quantidade: 13, valorUnitario: 24 };
  const { chave } = await sendNote([goods], [312]);
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
    nfeId: id,
    id: item.id,
    produto: { ...item, conversaoUn: "UN", conversaoFator: 12 },
  });
  const accept = { id, naturezaOperacao: "Compra para revenda", cadastraNaoVinculados: true };
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/aceitar", accept);
  const left = () => shop.records(ProdutoSchema).get(nfe.produtos![0].produtoId!).quantidadeEstoqueTotal ?? 0;
  const stock = [left()];
  for (const quantidadeDevolver of [7, 149]) {
    const itensADevolver = [{ id: item.id, un: "UN", quantidadeDevolver }];
    const made = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [id], force: true, itensADevolver });
    await ask("shop", "POST", `/nfe/${made.nfe.id}/emitir`);
    stock.push(left());
  }
  // Stock after the purchase and after each return. It must end at exactly 0.
  expect(stock).toEqual([156, 149, 0]);
});

it("the supplier owes what goes back of a purchase that was paid at once, or is older than the company's notes here, and nothing for gifts", async () => {
  const shop = companies.as("shop.admin");
  // Counts open claims only, so that a claim withdrawn with its return disappears from the list.
  const credits = ({ id = "" }: NfeJson) =>
    titlesOf(shop, CREDIT, id).flatMap(({ situacao, valor }) => (situacao === "PENDENTE" ? valor! : []));
  const goods = { codigo: "XP", produtoNomeNfe: "Xarope", un: "FR", quantidade: 10, valorUnitario: 12 };
  // The same goods stand in two lines, one sold and one given under 5910. No instalments means
  // that nothing is open from which a return could be taken off.
  const { chave } = await sendNote([goods, { ...goods, codigo: "XG", cfop: "5910" }], []);
  const { nfe: bought } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const accept = { id: bought.id, naturezaOperacao: "Compra para revenda", cadastraNaoVinculados: true };
  await ask("shop", "POST", "/nfe-entrada/aceitar", accept);
  const itensADevolver = bought.produtos!.map(({ id }) => ({ id, un: "FR", quantidadeDevolver: 3 }));
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [bought.id], itensADevolver });
  const back = (await ask("shop", "POST", `/nfe/${nfe.id}/emitir`)).nfe;
  // Three units of each line go back, but only those that were paid count: 3 × 12 = 36, and
  // nothing for the gift.
  expect(credits(back)).toEqual([36]);
  await cancelReturn(back);
  expect(credits(back)).toEqual([]);

  // This note is issued but not received by the shop. The return typed below refers to its key
  // alone, as for a purchase from before the company kept its notes here.
  const old = await sendNote([goods], []);
  const { produtoId } = (await ask("shop", "GET", `/nfe-entrada/${bought.id}`)).nfe.produtos![0]!;
  const pessoa = { nome: "maker", cpfCnpj: "12345678000195", ie: "0623079040081", endCidadeCod, ...place };
  const impostos = { manual: true, icms: { origem: "0", cst: "900" }, pis: { cst: "49" }, cofins: { cst: "49" } };
  // Nobody types its price and code: it is worth what it has cost.
  const { id: tributacaoId } = shop.records(TributacaoSchema).create({ nome: "Revenda", cfopSaida: "5102" });
  // Neither price nor CFOP is typed. The issued note gets 12 for each unit, so a claim of 24, and
  // 5202 although the tax rule names 5102 for sales.
  const item = { produtoId, tributacaoId, quantidade: 2, ncm: "04069020", impostos };
  const { nfe: typed } = await ask("shop", "POST", "/nfe", {
    nfe: { finalidadeEmissao: "dev", pessoa, produtos: [item] },
  });
  await ask("shop", "POST", "/nfe/referencias", { nfeId: typed.id, referencia: { chave: old.chave } });
  const sent = (await ask("shop", "POST", `/nfe/${typed.id}/emitir`)).nfe;
  expect([credits(sent), sent.produtos!.map(({ cfop }) => cfop)]).toEqual([[24], ["5202"]]);

  // He takes none back after so long, and they come in again.
  const refused = {
    finalidadeEmissao: "dev",
    tipoOperacao: "e",
    pessoa,
    produtos: [{ ...item, valorUnitario: 12 }],
  };
  // An entry that refers to the shop's own return: the goods come back because the supplier has
  // not taken them.
  const { nfe: again } = await ask("shop", "POST", "/nfe", { nfe: refused });
  await ask("shop", "POST", "/nfe/referencias", { nfeId: again.id, referencia: { chave: sent.chave } });
  const entry = (await ask("shop", "POST", `/nfe/${again.id}/emitir`)).nfe;
  const owedToHim = () => titlesOf(shop, "NFE_ENTRADA", entry.id!).map(({ valorAberto }) => valorAberto ?? 0);
  // The claim of 24 vanishes, and no new debt arises in its place. Cancelling the entry revives
  // the claim.
  expect([credits(sent), owedToHim()]).toEqual([[], [0]]);
  await cancelReturn(entry);
  expect(credits(sent)).toEqual([24]);
  expect(moneyFaults(shop)).toEqual([]);
});

describe("goods that go back after their payables were renegotiated", () => {
  // Replaces titles with a single one due today. They are read again by id, because the copies may
  // be out of date. The agreed total is in cents, and 0 leaves the debt as high as it was.
  const renegotiate = (list: ContasJson[], total = 0) => {
    const shop = companies.as("shop.admin");
    return renegotiateTitles(
      shop,
      list.map(({ id = "" }) => titles(shop).get(id)),
      { count: 1, firstDay: today(), total, debt: 0 },
    );
  };
  const owedNow = () =>
    sum(
      titles(companies.as("shop.admin"))
        .list({ match: { tipo: "pag", situacao: "PENDENTE" } })
        .map(({ valorAberto }) => valorAberto),
    );
  const creditFor = ({ id = "" }: NfeJson) =>
    titlesOf(companies.as("shop.admin"), CREDIT, id).map(({ valor }) => valor);
  let before = 0;
  const owed = () => sum([owedNow(), -before]);
  // Debts of earlier tests are still open. Their sum is kept before each test and taken off, so
  // that owed tells only of the purchases made in it.
  beforeEach(() => void (before = owedNow()));
  afterEach(() => expect(moneyFaults(companies.as("shop.admin"))).toEqual([]));

  it("are owed again once the return is cancelled, wherever the debt has gone, and though the supplier has paid for them", async () => {
    const shop = companies.as("shop.admin");
    const { giveBack, payables } = await purchase();
    const first = renegotiate(payables);
    const moved = await giveBack(2);
    // The debt moves twice, and the return falls between both moves: its 240 came off a title that
    // has since been replaced. 960 are left.
    const [last] = renegotiate(first);
    expect(owed()).toBe(960);
    await cancelReturn(moved);
    // The title that was reduced is gone, yet the 240 must be owed again.
    expect(owed()).toBe(1200);

    bookPayment(shop, last.id!, {});
    const paid = await giveBack(5);
    // The title of 960 is paid, and the 240 from the cancelled return are still open. Five boxes
    // are worth 600: they clear the 240, and 360 become a claim.
    expect([owed(), creditFor(paid)]).toEqual([0, [360]]);
    bookPayment(shop, titlesOf(shop, CREDIT, paid.id!)[0].id!, {});
    await cancelReturn(paid);
    // The supplier has paid those 360, and then the return is cancelled. The shop owes the whole
    // 600 for these boxes again.
    expect(owed()).toBe(600);
    // All ten boxes are worth 1200: half clears what is open, the other half becomes a claim.
    expect([creditFor(await giveBack(10)), owed()]).toEqual([[600], 0]);
  });

  it("are worth what they were, also beside another purchase that went back", async () => {
    const [one, other] = [await purchase(), await purchase()];
    // Two purchases of 1200 each become one title of 2400. Returns must still be valued by their
    // own purchase.
    const [both] = renegotiate([...one.payables, ...other.payables]);
    await one.giveBack(10);
    await other.giveBack(5);
    // 2400 less 1200 for all of the first purchase and 600 for half of the second. Once these 600
    // are paid, the other half gives a claim of its full 600.
    expect(owed()).toBe(600);
    bookPayment(companies.as("shop.admin"), both.id!, {});
    expect(creditFor(await other.giveBack(5))).toEqual([600]);
  });

  it("are worth less where a part of the debt was let off", async () => {
    const { giveBack, payables } = await purchase();
    // 1200 were settled for 900, so each box counts for three quarters of its price, 90 instead of
    // 120.
    const [agreed] = renegotiate(payables, 900_00);
    await giveBack(4);
    // Four boxes take off 360 and leave 540. After payment the other six give a claim of 540, so
    // the two returns together make up the 900 and not 1200.
    expect(owed()).toBe(540);
    bookPayment(companies.as("shop.admin"), agreed.id!, {});
    expect(creditFor(await giveBack(6))).toEqual([540]);
  });
});

it("who accepts phones without their serial numbers is told so, and not of those that the note names", async () => {
  const phone = { nome: "Celular", un: "UN", situacao: "ATIVO", hasSerialControl: true };
  const produtoId = companies.as("shop.admin").records(ProdutoSchema).create(phone).id!;
  const goods = { codigo: "CEL", produtoNomeNfe: "Celular", un: "UN", quantidade: 1, valorUnitario: 600 };
  // Receives one phone with the given remark on its line, and gives the texts of the events about
  // stock after the acceptance.
  const toldOf = async (obs: string) => {
    const { chave } = await sendNote([{ ...goods, obs }], [600]);
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
    const [item] = nfe.produtos!;
    const produto = { ...item, produtoId };
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId: nfe.id, id: item!.id, produto });
    const accepted = await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, naturezaOperacao: "Compra" });
    return (accepted.nfe.eventos ?? []).filter(({ codigo }) => codigo === "ESTOQUE").map(({ descricao }) => descricao);
  };
  // Without a number in the remark the user is told of one unit without its serial number. With
  // "Nº de série" in it, no such event arises.
  expect(await toldOf("")).toEqual([expect.stringContaining("Celular: 1 UN sem número de série")]);
  expect(await toldOf("Nº de série 356842117301015")).toEqual([]);
});

it("a return to the supplier names the phone that goes back, which would stay for sale otherwise", async () => {
  const shop = companies.as("shop.admin");
  const phone = { nome: "Celular", un: "UN", situacao: "ATIVO", hasSerialControl: true };
  const produtoId = shop.records(ProdutoSchema).create(phone).id!;
  const goods = { codigo: "CEL", produtoNomeNfe: "Celular", un: "UN", quantidade: 2, valorUnitario: 600 };
  // The remark names both units, 101 and 102, which become serials in stock with the acceptance.
  const { chave } = await sendNote([{ ...goods, obs: "Nº de série 101, 102" }], [1200]);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const [item] = nfe.produtos!;
  const linked = { nfeId: nfe.id, id: item!.id, produto: { ...item, produtoId } };
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, linked);
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, naturezaOperacao: "Compra" });
  const itensADevolver = [{ id: item!.id, un: "UN", quantidadeDevolver: 1 }];
  const { nfe: back } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [nfe.id], itensADevolver });
  const send = () => ask("shop", "POST", `/nfe/${back.id}/emitir`);
  // One of two phones goes back, and nothing says which. Issuing is refused until a number is
  // chosen.
  expect(await outcome(send())).toContain('escolha em "Números de série"');
  const [other] = back.produtos!;
  const produto = { ...other, obs: "Nº de série 102" };
  await ask("shop", "PUT", `/nfe/produtos/${other!.id}`, { nfeId: back.id, id: other!.id, produto });
  await send();
  // The remark "Nº de série 102" settles it: of the available units only 101 is left, so 102 can't
  // be sold again.
  const units = shop.records(SerialSchema).list({ match: { productId: produtoId, status: "SERIAL_STATUS_AVAILABLE" } });
  expect(units.map(({ serialNumber }) => serialNumber)).toEqual(["101"]);
});

it("what the company uses itself leaves stock as little with its return as it had entered it", async () => {
  const products = companies.as("shop.admin").records(ProdutoSchema);
  const produtoId = products.create({ nome: "Sabão", un: "CX", situacao: "ATIVO" }).id!;
  // Maps the sale under 102 to 556 for goods that the company uses itself. It is stored under the
  // id that belongs to this code.
  const entry = { sufixo: "102", descricao: "Venda", sufixoEntrada: "102", sufixoUsoConsumo: "556" };
  companies.as("shop.admin").records(CfopEntradaSchema).create(entry, codeId("102"));
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: (await sendNote()).chave });
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
    nfeId: id,
    id: item.id,
    produto: { ...item, produtoId },
  });
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Uso e consumo" });
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", {
    ids: [id],
    itensADevolver: [{ id: item.id, un: "CX", quantidadeDevolver: 4 }],
  });
  // Bought for own use, the goods go back under 5556. They entered no stock, so the return of four
  // boxes mustn't take it below 0.
  expect(nfe.produtos).toMatchObject([{ cfop: "5556" }]);
  await ask("shop", "POST", `/nfe/${nfe.id}/emitir`);
  expect(products.get(produtoId).quantidadeEstoqueTotal ?? 0).toBe(0);
});

it("goods of two notes, billed ahead or delivered by others, move once on both sides, and are owed once", async () => {
  const [maker, shop] = [companies.as("maker.admin"), companies.as("shop.admin")];
  const made = maker.records(ProdutoSchema).create({ nome: "Cimento", un: "SC", situacao: "ATIVO" }).id!;
  const left = () => maker.records(ProdutoSchema).get(made).quantidadeEstoqueTotal ?? 0;
  const produtoId = shop.records(ProdutoSchema).create({ nome: "Cimento", un: "SC", situacao: "ATIVO" }).id!;
  const account = shop.records(PlanoContaSchema).create({ nome: "Compra para revenda", codigo: "3.1", tipo: "D" }).id!;
  // Receives one note under the given CFOP and reports three things: the seller's stock, the
  // buyer's stock, and the payables with their account.
  const receive = async (cfop: string, quantidade: number, instalments: number[]) => {
    const goods = {
      produtoId: made,
      codigo: "CP",
      produtoNomeNfe: "Cimento",
      un: "SC",
      quantidade,
      valorUnitario: 30,
      cfop,
    };
    const { chave } = await sendNote([goods], instalments);
    const {
      nfe: { id, produtos: [item] = [] },
    } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
    const produto = { ...item, produtoId };
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId: id, id: item!.id, produto });
    await ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" });
    const { quantidadeEstoqueTotal = 0 } = shop.records(ProdutoSchema).get(produtoId);
    return [left(), quantidadeEstoqueTotal, payablesOf(id).map(({ valor, planoContaId }) => [valor, planoContaId])];
  };
  // 5922 bills 280 bags ahead: 8400 are owed, and no stock moves on either side. 5117 then
  // delivers 100 of them, which move on both sides and are not owed again.
  expect(await receive("5922", 280, [8400])).toEqual([0, 0, [[8400, account]]]);
  expect(await receive("5117", 100, [])).toEqual([-100, 100, []]);
  // The factory delivers what a dealer sells: his note brings the goods.
  expect(await receive("5923", 50, [])).toEqual([-100, 100, []]);
  // Under 5120 the note that sells is also the one that brings the goods: 50 bags move and 1500
  // are owed. The delivery note before it, under 5923, has moved nothing.
  expect(await receive("5120", 50, [1500])).toEqual([-150, 150, [[1500, account]]]);
  // What goes back of a delivery is no longer owed for its bill.
  const [bill, delivery] = ["1922", "1117"].map((cfop) =>
    notes(shop)
      .list({ match: { tipo: "nfeentrada", "produtos[*].cfop": cfop } })
      .at(-1)!,
  );
  // The delivery is tied to its bill by the bill's access key, since the delivery itself has no
  // payables.
  notes(shop).update(delivery!.id!, { ...delivery!, referencias: [{ id: "1", chave: bill!.chave }] });
  const itensADevolver = [{ id: delivery!.produtos![0]!.id, quantidadeDevolver: 10 }];
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [delivery!.id], itensADevolver });
  await ask("shop", "POST", `/nfe/${nfe.id}/emitir`);
  const { quantidadeEstoqueTotal } = shop.records(ProdutoSchema).get(produtoId);
  // Ten bags at 30 are 300: the stock falls from 150 to 140, and the bill from 8400 to 8100.
  expect([quantidadeEstoqueTotal, payablesOf(bill!.id)[0]!.valorAberto]).toEqual([140, 8100]);
  // Later tests create accounts with the same name, and the account for a purchase is found among
  // those that exist.
  shop.records(PlanoContaSchema).remove(account);
});

it("raw material and machines are booked on their own accounts, beside goods for sale of the same note", async () => {
  const shop = companies.as("shop.admin");
  const plan = shop.records(PlanoContaSchema);
  const accounts = ["Compra para revenda", "Matérias-primas", "Máquinas, móveis e veículos"].map(
    (nome, index) => plan.create({ nome, codigo: `3.${index}`, tipo: "D" }).id!,
  );
  // Makes a note of 80 for one item and 20 for another. The second item can have a nature of its
  // own, while the first follows that of the acceptance.
  const receive = async (naturezaOperacao: string, ownOfSecond = "") => {
    const { chave } = await sendNote(
      [
        ["Malha", 8],
        ["Boné", 2],
      ].map(([name, quantidade]) => ({ codigo: name, produtoNomeNfe: name, un: "UN", quantidade, valorUnitario: 10 })),
      [100],
    );
    const {
      nfe: { id, produtos = [] },
    } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
    await ask("shop", "PUT", `/nfe-entrada/produtos/${produtos[1].id}`, {
      nfeId: id,
      id: produtos[1].id,
      produto: { ...produtos[1], naturezaOperacao: ownOfSecond },
    });
    await ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao, cadastraNaoVinculados: true });
    return payablesOf(id).map(({ planoContaId, rateioContaId, rateioPercentual }) => [
      planoContaId,
      rateioContaId,
      rateioPercentual,
    ]);
  };
  // A single nature gives a single account without any split. With two natures, one payable
  // carries both: the second account gets 80%, the share of the raw material.
  expect(await receive("Compra para industrialização")).toEqual([[accounts[1], undefined, undefined]]);
  expect(await receive("Compra para industrialização", "Compra para revenda")).toEqual([
    [accounts[0], accounts[1], 80],
  ]);
  expect(await receive("Ativo imobilizado")).toEqual([[accounts[2], undefined, undefined]]);
  // Removed again, because the store is shared and accounts with these names would receive the
  // purchases of later tests.
  for (const id of accounts) plan.remove(id);
});

it("goods on consignment enter stock when they are lent, and are owed once they are billed", async () => {
  const receive = async (cfop: string, quantidade: number, instalments: number[], mesmaEntrega?: string) => {
    const goods = [{ codigo: "AR1", produtoNomeNfe: "Armação", un: "UN", quantidade, valorUnitario: 10, cfop }];
    const { chave } = await sendNote(goods, instalments);
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
    const terms = { id: nfe.id, naturezaOperacao: "Compra para revenda", cadastraNaoVinculados: true };
    // With an answer given, the first attempt without it must be refused, which shows that the
    // question is really asked.
    if (mesmaEntrega)
      expect(await outcome(ask("shop", "POST", "/nfe-entrada/aceitar", terms))).toContain("MESMA_ENTREGA");
    await ask("shop", "POST", "/nfe-entrada/aceitar", { ...terms, mesmaEntrega });
    const [product] = companies
      .as("shop.admin")
      .records(ProdutoSchema)
      .list({ match: { nome: "Armação" } });
    return [product!.quantidadeEstoqueTotal, payablesOf(nfe.id).map(({ valor }) => valor)];
  };
  // Ten frames on loan enter stock and cost nothing yet. When three of them are billed under 5114,
  // 30 are owed and the stock stays at 10.
  expect(await receive("5917", 10, [])).toEqual([10, []]);
  expect(await receive("5114", 3, [30])).toEqual([10, [30]]);
  // Finds the received note by the CFOP under which it was entered, and returns some of its first
  // line. Gives the return's CFOP, the stock left and its nature.
  const giveBack = async (cfop: string, quantidadeDevolver: number) => {
    const shop = companies.as("shop.admin");
    const [came] = shop.records(NfeSchema).list({ match: { "produtos[*].cfop": cfop } });
    const itensADevolver = [{ id: came!.produtos![0]!.id, un: "UN", quantidadeDevolver }];
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [came!.id], itensADevolver });
    await ask("shop", "POST", `/nfe/${nfe.id}/emitir`);
    const product = shop.records(ProdutoSchema).first({ match: { nome: "Armação" } });
    return [nfe.produtos![0]!.cfop, product!.quantidadeEstoqueTotal, nfe.naturezaOperacao];
  };
  const lent = companies
    .as("shop.admin")
    .records(NfeSchema)
    .list({ match: { "produtos[*].cfop": "1917" } });
  const left = await ask("shop", "POST", "/nfe-entrada/itens-para-devolver", { ids: [lent[0]!.id] });
  // Of the ten on loan three have been billed, so seven can go back as consignment.
  expect(left).toMatchObject({ itens: [{ quantidadeDevolver: 7 }] });
  // Three were billed, and are the shop's own by now.
  expect(await outcome(giveBack("1917", 8))).toContain("restam 7 UN para devolver");
  // Four frames on loan leave under 5918, so the stock falls to 6 and three remain on loan. A
  // billed one goes back as a purchase under 5202.
  expect(await giveBack("1917", 4)).toEqual(["5918", 6, "DEVOLUÇÃO DE CONSIGNAÇÃO"]);
  // A frame that was billed, and is faulty.
  expect(await giveBack("1114", 1)).toEqual(["5202", 5, "DEVOLUÇÃO DE COMPRA"]);
  // Many suppliers bill what was sold by a plain sale. Three are left with their owner's name on them.
  expect(await receive("5102", 2, [20], "SIM")).toEqual([5, [20]]);
  expect(await receive("5102", 1, [10], "NAO")).toEqual([6, [10]]);
  // Of the three on loan, two were billed by the plain sale that was the same delivery, so one is
  // left. Four are more than that one: they enter stock without a question.
  expect(await receive("5102", 4, [40])).toEqual([10, [40]]);
});

// One saw is there, which has cost 60 and is sold for 100. Another one comes with a note of 100.
it.each([
  ["sold", "5102", [2, 100, 80, 150], "5202"],
  ["consigned", "5917", [2, 100, 80, 150], "5918"],
  ["transferred from a branch", "5152", [2, 100, 80, 150], "5209"],
  ["given", "5910", [2, 60, 80, 100], "5202"],
  ["sold for nothing", "5102", [2, 60, 60, 100], "", 100],
  ["replaced under guarantee", "5949", [2, 60, 60, 100], "5202"],
  ["lent", "5908", [2, 60, 60, 100], "5909"],
  ["sent for repair", "5915", [1, 60, 60, 100], "5916"],
  ["back from repair", "5916", [2, 60, 60, 100], ""],
  ["back from consignment on paper only", "5919", [1, 60, 60, 100], ""],
])(
  "goods that are %s (%s) change stock, cost and price as their kind does",
  async (_, cfop, expected, cfopBack, descontoValor = 0) => {
    const shop = companies.as("shop.admin");
    const products = shop.records(ProdutoSchema);
    const costs = { precoCusto: 60, margemLucro: 50, valorUnitario: 100 };
    const produtoId = products.create({ nome: `Serra ${cfop}`, un: "UN", situacao: "ATIVO", ...costs }).id!;
    const first = { lineId: "1", produtoId, quantidade: 1, custoUnitario: 60 };
    // The first saw enters by an adjustment at 60, so that the average has something to start
    // from.
    moveStock(shop, { origem: "AJUSTE", origemId: produtoId }, [first]);
    const saw = {
      codigo: cfop,
      produtoNomeNfe: "Serra",
      un: "UN",
      quantidade: 1,
      valorUnitario: 100,
      descontoValor,
      cfop,
    };
    const {
      nfe: { id, produtos: [item] = [] },
    } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: (await sendNote([saw], [])).chave });
    const produto = { ...item, produtoId };
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId: id, id: item!.id, produto });
    const terms = { naturezaOperacao: "Compra para revenda", entradaAplicaCalculoVendaCusto: true };
    await ask("shop", "POST", "/nfe-entrada/aceitar", { id, ...terms });
    const { quantidadeEstoqueTotal, precoCusto, custoMedio, valorUnitario } = products.get(produtoId);
    // Stock, cost, average and price, in this order. A bought saw makes the average (60 + 100) / 2
    // = 80, the cost 100 and, with 50% on top, the price 150. A gift moves the average only, and a
    // loan just the quantity.
    expect([quantidadeEstoqueTotal, precoCusto, custoMedio, valorUnitario]).toEqual(expected);
    // An empty code marks the cases in which no return is tried.
    if (!cfopBack) return;
    const itensADevolver = [{ id: item!.id, quantidadeDevolver: 1 }];
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [id], itensADevolver });
    expect(nfe.produtos).toMatchObject([{ cfop: cfopBack }]);
    await ask("shop", "POST", `/nfe/${nfe.id}/emitir`);
    // One saw must be left in each case: kinds that brought one in take it out again, and a
    // repair, which brought none, takes nothing.
    expect(products.get(produtoId).quantidadeEstoqueTotal).toBe(1);
  },
);

it("a bought box of what is sold in boxes changes the cost of its parts, and gets none of its own", async () => {
  const products = companies.as("shop.admin").records(ProdutoSchema);
  const egg = products.create({ nome: "Ovo", un: "UN", situacao: "ATIVO", precoCusto: 0.35 }).id!;
  // The box is made of 360 eggs and has no stock of its own, so what is bought of it must reach
  // the eggs.
  const parts = { composto: true, composicao: [{ id: "1", itemId: egg, quantidade: 360 }] };
  const produtoId = products.create({
    nome: "Caixa de ovos",
    un: "CX",
    situacao: "ATIVO",
    valorUnitario: 300,
    ...parts,
  }).id!;
  const box = { codigo: "cx", produtoNomeNfe: "Ovos cx", un: "CX", quantidade: 5, valorUnitario: 198, cfop: "5102" };
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: (await sendNote([box], [])).chave });
  const produto = { ...item, produtoId };
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId: id, id: item!.id, produto });
  const terms = { naturezaOperacao: "Compra para revenda", entradaAplicaCalculoVendaCusto: true };
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id, ...terms });
  const { precoCusto = 0, margemLucro = 0, valorUnitario } = products.get(produtoId);
  // Cost and margin of the box stay empty and its price stays at 300, although the acceptance was
  // asked to apply costs and prices.
  expect([precoCusto, margemLucro, valorUnitario]).toEqual([0, 0, 300]);
  const { quantidadeEstoqueTotal, custoMedio } = products.get(egg);
  // Five boxes are 1800 eggs, and 198 / 360 makes each cost 0.55 instead of the 0.35 typed before.
  expect([quantidadeEstoqueTotal, custoMedio]).toEqual([1800, 0.55]);
});

it("a dearer line for all sizes raises the price that they share, and taking it back lowers it again", async () => {
  const shop = companies.as("shop.admin");
  const variations = Object.fromEntries(["P", "M"].map((size) => [size, { attributes: { Tamanho: size } }]));
  const { produto } = await ask<{ produto: ProdutoJson }>("shop", "POST", "/produtos", {
    produto: {
      nome: "Vestido",
      un: "UN",
      precoCusto: 80,
      margemLucro: 100,
      valorUnitario: 160,
      precoVendaAprazo: 176,
      variations,
    },
  });
  const [{ id: variationProductId }] = Object.values(produto.variations!);
  const line = { codigo: "V", produtoNomeNfe: "Vestido", un: "UN", quantidade: 12, valorUnitario: 100 };
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: (await sendNote([line], [])).chave });
  // The line is linked to one size, but the sizes have no prices of their own: the parent holds
  // the price for all.
  const linked = { ...item, produtoId: produto.id, variationProductId };
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId: id, id: item!.id, produto: linked });
  const terms = { naturezaOperacao: "Compra para revenda", entradaAplicaCalculoVendaCusto: true };
  const prices = () =>
    [produto.id!, variationProductId!].map((one) => {
      const { valorUnitario, precoVendaAprazo } = shop.records(ProdutoSchema).get(one);
      return [valorUnitario, precoVendaAprazo];
    });
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id, ...terms });
  // A cost of 100 with a margin of 100% gives 200. The price for later payment keeps its distance
  // of a tenth: 160 to 176 before, 200 to 220 now. The size itself stays at 0.
  expect(prices()).toEqual([
    [200, 220],
    [0, 0],
  ]);
  await ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`);
  // Undoing restores both prices of the parent, not only the one for payment at once.
  expect(prices()).toEqual([
    [160, 176],
    [0, 0],
  ]);
});

it("names only products whose prices it has changed, for which shops print new tags", async () => {
  const shop = companies.as("shop.admin");
  const items = ["Café", "Chá"].map((nome, index) => {
    // A cost of 10 with 50% on top is the present price of 15. The first item arrives at 10 and
    // changes nothing, the second at 12 and makes the price 18.
    const prices = { precoCusto: 10, margemLucro: 50, valorUnitario: 15 };
    const { id: produtoId } = shop.records(ProdutoSchema).create({ nome, un: "UN", situacao: "ATIVO", ...prices });
    return { produtoId, codigo: nome, produtoNomeNfe: nome, un: "UN", quantidade: 1, valorUnitario: [10, 12][index] };
  });
  const { chave } = await sendNote(items, []);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  for (const [index, item] of nfe.produtos!.entries())
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
      nfeId: nfe.id,
      id: item.id,
      produto: { ...item, produtoId: items[index].produtoId },
    });
  const terms = { naturezaOperacao: "Compra para revenda", entradaAplicaCalculoVendaCusto: true };
  const { produtos } = (await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, ...terms })).nfe;
  // The first item still shows its price but isn't marked as changed. Only the marked one needs a
  // new tag.
  expect(produtos!.map((item) => [item.vendaPrecoAvista, Boolean(item.entradaAlteracaoPreco)])).toEqual([
    [15, false],
    [18, true],
  ]);
});

it("material that a workshop has made into tables comes back as tables, unless somebody says otherwise", async () => {
  const shop = companies.as("shop.admin");
  const item = (codigo: string, cfop: string, quantidade: number, valorUnitario: number) => {
    const names = { codigo, produtoNomeNfe: codigo };
    return { ...names, un: "UN", quantidade, valorUnitario, cfop };
  };
  const stock = ["Chapa", "Mesa"].map((nome) =>
    shop.records(ProdutoSchema).create({ nome, un: "UN", situacao: "ATIVO", precoCusto: 150, valorUnitario: 300 }),
  );
  // Receives sheets that come back and tables made of them. The given fields are applied to the
  // sheets alone: for the second item the spread gets false and adds nothing.
  const receive = async (changed: object) => {
    const { chave } = await sendNote([item("Chapa", "5902", 5, 100), item("Mesa", "5124", 10, 50)], [500]);
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
    for (const [index, one] of nfe.produtos!.entries()) {
      const produto = { ...one, produtoId: stock[index]!.id, ...(index === 0 && changed) };
      await ask("shop", "PUT", `/nfe-entrada/produtos/${one.id}`, { nfeId: nfe.id, id: one.id, produto });
    }
    const terms = { naturezaOperacao: "Compra para revenda", entradaAplicaCalculoVendaCusto: true };
    await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, ...terms });
    return stock.map(({ id }) => {
      const { quantidadeEstoqueTotal = 0, precoCusto } = shop.records(ProdutoSchema).get(id!);
      return [quantidadeEstoqueTotal, precoCusto];
    });
  };
  // The sheets under 5902 don't enter, as they are part of the ten tables now. The bill is for the
  // work alone, so the cost of a table stays at 150 instead of falling to 50.
  expect(await receive({})).toEqual([
    [0, 150],
    [10, 150],
  ]);
  // Once somebody has set the nature of the line himself, even to empty, the sheets enter: five of
  // them, and ten more tables.
  expect(await receive({ naturezaOperacao: "" })).toEqual([
    [5, 150],
    [20, 150],
  ]);
});

it("a piece that a painter sends back with his bill comes back as that piece, and his work is no product", async () => {
  const shop = companies.as("shop.admin");
  const rack = shop.records(ProdutoSchema).create({ nome: "Rack laqueado", un: "UN", situacao: "ATIVO" });
  const item = (produtoNomeNfe: string, cfop: string, valorUnitario: number) => {
    const names = { codigo: produtoNomeNfe, produtoNomeNfe, ncm: "94036000" };
    return { ...names, un: "UN", quantidade: 2, valorUnitario, cfop };
  };
  // Two racks come back under 5902, and the painting stands as its own line under 5124. The
  // instalment of 600 is for the work alone.
  const { chave } = await sendNote([item("Rack laqueado", "5902", 400), item("Pintura em laca", "5124", 300)], [600]);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const [piece] = nfe.produtos!;
  const produto = { ...piece, produtoId: rack.id };
  await ask("shop", "PUT", `/nfe-entrada/produtos/${piece.id}`, { nfeId: nfe.id, id: piece.id, produto });
  const terms = { naturezaOperacao: "Compra para industrialização", cadastraNaoVinculados: true };
  const { produtos } = (await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, ...terms })).nfe;
  const products = shop.records(ProdutoSchema);
  // The linked rack is in stock again with two pieces. The work keeps its line under 1124, but no
  // product is registered for it, though the request allows creating products.
  expect([products.get(rack.id!).quantidadeEstoqueTotal, produtos!.at(-1)!.cfop]).toEqual([2, "1124"]);
  expect(products.list({ match: { nome: "Pintura em laca" } })).toEqual([]);
});

it("a note with goods for sale and for own use is one payable for each instalment, on both accounts", async () => {
  const shop = companies.as("shop.admin");
  const plan = shop.records(PlanoContaSchema);
  const [goods, costs] = ["Compra para revenda", "Outras despesas"].map(
    (nome, index) => plan.create({ nome, codigo: `2.${index}`, tipo: "D" }).id!,
  );
  const configs = shop.records(ConfigSchema);
  // The company's general account for expenses receives what is bought for own use, while goods
  // for sale go to the account with their name.
  configs.update("shop", {
    ...configs.get("shop"),
    vendas: { ...configs.get("shop").vendas, planoContaSaidaId: costs },
  });
  const { chave } = await sendNote(
    [
      ["Queijo", 7],
      ["Detergente", 3],
    ].map(([name, quantidade]) => ({ codigo: name, produtoNomeNfe: name, un: "UN", quantidade, valorUnitario: 10 })),
    [33.33, 66.67],
  );
  const {
    nfe: { id, produtos = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  await ask("shop", "PUT", `/nfe-entrada/produtos/${produtos[1].id}`, {
    nfeId: id,
    id: produtos[1].id,
    produto: { ...produtos[1], naturezaOperacao: "Uso e consumo" },
  });
  // Sums the postings by account, either as they arise or as they are paid. Costs are negative in
  // the books, so the sign is turned.
  const spent = (isCash: boolean) => {
    const postings = [...earnings(shop, { start: new Date(0), end: new Date("2100"), isCash, currency: "BRL" })];
    return [goods, costs].map((account) =>
      sum(postings.filter(({ accountId }) => accountId === account).map(({ amount }) => fromCents(-amount))),
    );
  };
  await ask("shop", "POST", "/nfe-entrada/aceitar", {
    id,
    naturezaOperacao: "Compra para revenda",
    cadastraNaoVinculados: true,
  });
  const payables = payablesOf(id);
  // 100 in two uneven instalments make two payables, not four. The purchase counts at once with 70
  // and 30, and nothing counts as paid yet.
  expect([payables.map(({ valor }) => valor), spent(false), spent(true)]).toEqual([
    [33.33, 66.67],
    [70, 30],
    [0, 0],
  ]);
  bookPayment(shop, payables[0].id!, {});
  // The first payment is split like the note: 70% of 33.33 is 23.33, and the other 10.00 go to the
  // second account.
  expect(spent(true)).toEqual([23.33, 10]);
  // The second instalment is divided once more, and only its first part is paid. The split must
  // survive the new titles.
  const [merged] = renegotiateTitles(shop, [titles(shop).get(payables[1].id!)], {
    count: 2,
    firstDay: today(),
    total: 0,
    debt: 0,
  });
  bookPayment(shop, merged.id!, {});
  // About half of 66.67 adds 23.34 and 10.00 to what was paid before. The purchase itself remains
  // 70 and 30, as new terms are no new cost.
  expect([spent(false), spent(true)]).toEqual([
    [70, 30],
    [46.67, 20],
  ]);
  // Whoever moves it moves all of it.
  keepTitle(shop, { ...titles(shop).get(payables[0].id!), planoContaId: costs }, titles(shop).get(payables[0].id!));
  // Both shares of the first instalment move together: 23.33 leave the account for goods, so 46.67
  // remain there and the other account has 53.33.
  expect(spent(false)).toEqual([46.67, 53.33]);
});

it("prices follow the unit when a note was accepted without its conversion, and the supplier's amounts are his", async () => {
  const sent = await sendNote();
  await ask("shop", "POST", "/nfe-entrada/consultar");
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: sent.chave });
  const shop = companies.as("shop.admin");
  const product = shop.records(ProdutoSchema).create({ nome: "Requeijão", un: "UN", situacao: "ATIVO" });
  const change = (more: object) =>
    ask<{ nfe: NfeJson }>("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
      nfeId: id,
      id: item.id,
      produto: { ...item, produtoId: product.id, conversaoFator: 0, ...more },
    });
  // Quantity and total are what the supplier has billed. Typing 99 and 1 must have no effect: the
  // accepted item below still has 10 and 1200.
  await change({ quantidade: 99, total: 1 });
  const accept = () =>
    ask("shop", "POST", "/nfe-entrada/aceitar", {
      id,
      naturezaOperacao: "Compra para revenda",
      entradaAplicaCalculoVendaCusto: true,
    });
  // Without a conversion a whole box counts as one unit: it costs 120, and the price becomes 162.
  expect((await accept()).nfe.produtos).toMatchObject([
    { quantidade: 10, total: 1200, custo: 120, vendaPrecoAvista: 162 },
  ]);
  const { nfe: undone } = await ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`);
  // The second acceptance starts from the undone item. The price of 162 mustn't stick to it: with
  // twelve pieces in a box the cost is 10 and the price 13.50.
  await change({ ...undone.produtos![0], conversaoUn: "UN", conversaoFator: 12 });
  expect((await accept()).nfe.produtos).toMatchObject([{ custo: 10, vendaPrecoAvista: 13.5 }]);
  expect(shop.records(ProdutoSchema).get(product.id!)).toMatchObject({
    quantidadeEstoqueTotal: 120,
    precoCusto: 10,
    ncm: "04069020",
  });
});

it("a barcode and a tax code go to the right product once a wrong link is mended", async () => {
  const products = companies.as("shop.admin").records(ProdutoSchema);
  const { nfe } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
  // A supplier's code of its own keeps this item from being recognised by earlier notes. Both
  // barcode fields get the same value.
  const xml = nfe
    .xmlAutorizacao!.replace(/<cProd>.*?</, "<cProd>LINK1<")
    .replace(/<(cEAN|cEANTrib)>.*?</g, "<$1>7891910000197<");
  const {
    nfe: [{ id, produtos: [item] = [] }],
  } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
    file: fileOf(xml),
    extensao: "xml",
  });
  const codes = ["Manteiga", "Requeijão de corte"].map(
    (nome) => products.create({ nome, un: "CX", situacao: "ATIVO" }).id!,
  );
  const marks = () =>
    codes.map((productId) => [products.get(productId).codigoBarra ?? "", products.get(productId).ncm ?? ""]);
  // First the wrong product, then the right one. Each round undoes, links and accepts, and in the
  // first round the undone note was not accepted yet.
  for (const produtoId of codes) {
    await ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`);
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
      nfeId: id,
      id: item.id,
      produto: { ...item, produtoId, conversaoFator: 0 },
    });
    await ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" });
  }
  // Barcode and tax code were written into the first product when it was accepted. Undoing took
  // them back, so that only the second one has them at the end.
  expect(marks()).toEqual([
    ["", ""],
    ["7891910000197", "04069020"],
  ]);
});

it("one barcode for all sizes becomes the product's own, and a person tells the size of what comes later", async () => {
  const shop = companies.as("shop.admin");
  const products = shop.records(ProdutoSchema);
  const {
    nfe: { xmlAutorizacao = "" },
  } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
  // One item of a real note serves as the pattern: each test item is a copy with another code and
  // name but the same barcode.
  const [row] = /<det .*?<\/det>/s.exec(xmlAutorizacao)!;
  const receive = async (number: number, items: readonly (readonly [code: string, name: string])[]) => {
    const rows = items.map(([code, name]) =>
      row
        .replace(/<cProd>.*?</, `<cProd>${code}<`)
        .replace(/<xProd>.*?</, `<xProd>${name}<`)
        .replace(/<(cEAN|cEANTrib)>.*?</g, "<$1>7891910000203<"),
    );
    // The access key contains the number of the note in nine digits, from the 26th on. Both are
    // changed together, or the file would pass for a note that is there already.
    const xml = xmlAutorizacao
      .replace(row, rows.join(""))
      .replace(/<nNF>.*?</, `<nNF>${number}<`)
      .replace(/\d{44}/g, (key) => key.slice(0, 25) + String(number).padStart(9, "0") + key.slice(34));
    const {
      nfe: [note],
    } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
      file: fileOf(xml),
      extensao: "xml",
    });
    return note;
  };
  const variations = Object.fromEntries(["P", "M", "G"].map((size) => [size, { attributes: { Tamanho: size } }]));
  const { produto: shirt } = await ask<{ produto: ProdutoJson }>("shop", "POST", "/produtos", {
    produto: { nome: "Camiseta", un: "UN", variations },
  });
  const sizes = new Map(Object.values(shirt.variations!).map(({ displayName = "", id = "" }) => [displayName, id]));
  const accept = (id = "") =>
    ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" });
  // The barcodes of the parent first and then of the sizes in the order of the map, so that a
  // position tells who holds the code.
  const codes = () => [shirt.id!, ...sizes.values()].map((id) => products.get(id).codigoBarra ?? "");

  const first = await receive(9001, [
    ["T1", "CAMISETA P"],
    ["T2", "CAMISETA M"],
  ]);
  for (const [index, size] of ["P", "M"].entries()) {
    const item = { ...first.produtos![index], produtoId: shirt.id, variationProductId: sizes.get(size) };
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, { nfeId: first.id, id: item.id, produto: item });
  }
  const {
    nfe: { eventos },
  } = await accept(first.id);
  // Two sizes came with one barcode, so it can't tell them apart. It goes to the parent, the sizes
  // stay without it, and an event says so.
  expect(codes()).toEqual(["7891910000203", "", "", ""]);
  expect(eventos!.at(-1)!.descricao).toContain("vale para mais de uma variação de Camiseta");

  const second = await receive(9002, [
    ["T2", "CAMISETA M"],
    ["T3", "CAMISETA G"],
  ]);
  // M is known by the supplier's code T2 from the first note. G has a new code, and the shared
  // barcode leads to the parent only, so the size is left open.
  expect(second.produtos).toMatchObject([
    { variationProductId: sizes.get("M") },
    { produtoId: shirt.id, produtoNome: "Camiseta" },
  ]);
  // Stock is kept by size, so a person has to choose before the note can be accepted.
  expect(await outcome(accept(second.id))).toContain("Escolha a variação");
  await ask("shop", "POST", `/nfe-entrada/${first.id}/desfazer-aceite`);
  // The parent loses the barcode again together with the acceptance that gave it.
  expect(codes()).toEqual(["", "", "", ""]);

  // Sizes that come one after the other: the first one has the code until the second one bears it, too.
  for (const [size, holder] of [
    ["P", 1],
    ["G", 0],
  ] as const) {
    // The number 9003 plus the holder differs between both rounds, so each file is a new note.
    const { id, produtos: [item] = [] } = await receive(9003 + holder, [[`S${size}`, `CAMISETA ${size}`]]);
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
      nfeId: id,
      id: item.id,
      produto: { ...item, produtoId: shirt.id, variationProductId: sizes.get(size) },
    });
    await accept(id);
    // Position 1 is the size P, which alone bears the code at first. When G comes with the same
    // one, it moves to the parent at position 0.
    expect(codes().indexOf("7891910000203")).toBe(holder);
  }
});

it("new products of one barcode are registered without it, and what stands in two items is one product", async () => {
  const shop = companies.as("shop.admin");
  const item = (id: string, produtoNomeNfe: string) => ({
    id,
    codigo: produtoNomeNfe,
    produtoNomeNfe,
    codigoEan: "7891910000210",
    un: "UN",
    quantidade: 2,
    valorUnitario: 5,
  });
  // Made from arrived goods, without an XML. The first and the third item have the same name, and
  // all three the same barcode.
  const note = expectNote(shop, {
    numero: 9100,
    pessoa: { cpfCnpj: "12345678000195" },
    produtos: [item("1", "Caneca azul"), item("2", "Caneca verde"), item("3", "Caneca azul")],
  });
  await ask("shop", "POST", "/nfe-entrada/aceitar", {
    id: note.id,
    naturezaOperacao: "Compra para revenda",
    cadastraNaoVinculados: true,
  });
  const mugs = shop.records(ProdutoSchema).list({ main: "caneca" });
  // Two mugs are registered, not three: the blue one gets 2 + 2 pieces. The barcode would fit
  // both, so neither bears it.
  expect(
    mugs.map(({ nome, codigoBarra, quantidadeEstoqueTotal }) => [nome, codigoBarra ?? "", quantidadeEstoqueTotal]),
  ).toEqual([
    ["Caneca azul", "", 4],
    ["Caneca verde", "", 2],
  ]);
});

it("a purchase by itself raises prices only, a typed one counts, and an undone acceptance gives the old ones back", async () => {
  const sent = await sendNote();
  await ask("shop", "POST", "/nfe-entrada/consultar");
  const {
    nfe: { id, produtos: [item] = [] },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: sent.chave });
  const products = companies.as("shop.admin").records(ProdutoSchema);
  const { id: produtoId = "" } = products.create({ nome: "Vinho", un: "UN", situacao: "ATIVO", valorUnitario: 200 });
  const prices = () => [products.get(produtoId).valorUnitario, products.get(produtoId).precoVendaAprazo];
  // Accepts the note with a typed selling price, where 0 stands for none.
  const accept = async (vendaPrecoAvista: number) => {
    const produto = { ...item, produtoId, conversaoFator: 0, vendaPrecoAvista };
    await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, { nfeId: id, id: item.id, produto });
    await ask("shop", "POST", "/nfe-entrada/aceitar", {
      id,
      naturezaOperacao: "Compra para revenda",
      entradaAplicaCalculoVendaCusto: true,
    });
  };
  // The calculated price would be 120 plus 35%, 162, and doesn't lower the 200 that are there. A
  // typed 179.90 does, as does 210 in the other direction.
  for (const [chosen, expected] of [
    [0, 200],
    [179.9, 179.9],
    [210, 210],
  ]) {
    await accept(chosen);
    expect(prices()[0]).toBe(expected);
    await ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`);
    // Both prices are checked after each round, as the next one must start from 200 again.
    expect(prices()).toEqual([200, 0]);
  }
});

it("five kilos are 5000 grams, also when another program links the product", async () => {
  const products = companies.as("shop.admin").records(ProdutoSchema);
  const yeast = products.create({ nome: "Fermento", un: "G", valorUnitario: 0.1, situacao: "ATIVO" });
  const goods = [{ codigo: "F5", produtoNomeNfe: "Fermento", un: "KG", quantidade: 5, valorUnitario: 36.8 }];
  const { chave } = await sendNote(goods, [184]);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const [item] = nfe.produtos!;
  // Only the product is set, without unit or factor, as a program that doesn't know the conversion
  // would do.
  const produto = { ...item, produtoId: yeast.id };
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId: nfe.id, id: item!.id, produto });
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id: nfe.id, naturezaOperacao: "Compra para revenda" });
  // Five kilos for 184 become 5000 grams at 0.0368 each. Counted as five, they would have a
  // thousandth of the stock at a thousand times the cost.
  expect(products.get(yeast.id!)).toMatchObject({ quantidadeEstoqueTotal: 5000, custoMedio: 0.0368 });
});

it("knows a box by the barcode of the pieces in it, and how many they are", async () => {
  const shop = companies.as("shop.admin");
  const piece = shop
    .records(ProdutoSchema)
    .create({ nome: "Leite 1 l", un: "UN", codigoBarra: "7891000100103", situacao: "ATIVO" });
  const box = shop
    .records(ProdutoSchema)
    .create({ nome: "Leite, caixa", un: "CX", codigoBarra: "17891000100100", situacao: "ATIVO" });
  // Rewrites the codes and the taxed unit of a fresh note and gives the product found with the
  // pieces per box, where 0 means that no factor was set.
  const linked = async (codes: { cEAN: string; cEANTrib: string; uTrib: string; qTrib: number }) => {
    const { nfe } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
    // The tags are replaced one by one. The supplier's code is built from the values, so that no
    // case is recognised by what an earlier one has linked.
    const xml = Object.entries(codes).reduce(
      (text, [name, value]) => text.replace(new RegExp(`<${name}>.*?</${name}>`), `<${name}>${value}</${name}>`),
      nfe
        .xmlAutorizacao!.replace(/<cProd>.*?</, `<cProd>${JSON.stringify(codes).length}${codes.cEAN}<`)
        .replace(/<xProd>.*?</, "<xProd>Leite longa vida<"),
    );
    const {
      nfe: [note],
    } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
      file: fileOf(xml),
      extensao: "xml",
    });
    const [{ produtoId, conversaoFator }] = note.produtos!;
    return [produtoId || "", Number(conversaoFator ?? 0)];
  };
  const cEANTrib = piece.codigoBarra!;
  // The note has ten boxes. 120 taxed pieces make twelve in a box, found through the barcode of
  // the piece, as the box has none.
  expect(await linked({ cEAN: "SEM GTIN", cEANTrib, uTrib: "UNID", qTrib: 120 })).toEqual([piece.id, 12]);
  // The barcode of the piece stands on the box as well, but 60 pieces in ten boxes still give a
  // factor of six. Where the box has a product of its own, that one is taken and no factor is
  // needed.
  expect(await linked({ cEAN: cEANTrib, cEANTrib, uTrib: "UN", qTrib: 60 })).toEqual([piece.id, 6]);
  expect(await linked({ cEAN: box.codigoBarra!, cEANTrib, uTrib: "UN", qTrib: 120 })).toEqual([box.id, 0]);
  // Ten boxes of ten kilos tell nothing about the pieces.
  expect(await linked({ cEAN: "SEM GTIN", cEANTrib, uTrib: "KG", qTrib: 100 })).toEqual(["", 0]);
});

it("takes no goods for others that stood on the same line of the last note, where the supplier has no codes", async () => {
  // The items have no supplier's code unless a test gives one. Only names and positions in the
  // note are left to recognise them.
  const receive = async (...goods: object[]) => {
    const items = goods.map((one) => ({ ...one, un: "UN", quantidade: 2, valorUnitario: 10 }));
    const { chave } = await sendNote(items, [20 * goods.length]);
    return (await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave })).nfe;
  };
  const [cream, jam] = [{ produtoNomeNfe: "Requeijão" }, { produtoNomeNfe: "Doce de leite" }];
  const { id } = await receive(cream);
  // The first note has cream alone on its first line, and its acceptance registers the product.
  const purchase = { id, naturezaOperacao: "Compra para revenda", cadastraNaoVinculados: true };
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/aceitar", purchase);
  const linked = async (...goods: object[]) =>
    (await receive(...goods)).produtos!.map(({ produtoId = "" }) => produtoId);
  // Jam now stands on the first line and must not become cream. Cream is found on the second line.
  // The third jam bears the code "1", which must not be mistaken for the line that cream had.
  expect(await linked(jam, cream, { ...jam, codigo: "1" })).toEqual(["", nfe.produtos![0]!.produtoId, ""]);
});

it("knows what a branch, or a company with the same products, sends by the code that both give it", async () => {
  const cheese = { nome: "Queijo", un: "CX", codigoProduto: "Q7", situacao: "ATIVO" };
  const { id = "" } = companies.as("shop.admin").records(ProdutoSchema).create(cheese);
  let setsPrices: boolean | undefined;
  // Sends the cheese under the code Q7 as if from the given issuer, and gives the product that it
  // was linked to. The setting for prices is kept aside for the checks between the calls.
  const linked = async (issuer: string) => {
    const { nfe } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
    const xml = nfe
      .xmlAutorizacao!.replace("<CNPJ>12345678000195</CNPJ>", `<CNPJ>${issuer}</CNPJ>`)
      .replace("<cProd>Q1<", "<cProd>Q7<");
    const {
      nfe: [note],
    } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
      file: fileOf(xml),
      extensao: "xml",
    });
    setsPrices = note.entradaAplicaCalculoVendaCusto;
    return productIdOf(note.produtos![0]!);
  };
  // The code of an unrelated supplier says nothing about the shop's own product with the same
  // code.
  expect(await linked("12345678000195")).not.toBe(id);
  // The first eight digits are those of the shop, so the issuer is its branch and its codes mean
  // the same goods.
  expect(await linked("11444777000242")).toBe(id);
  expect(setsPrices).toBeUndefined();
  const { store } = companies;
  // The company is kept as it was, because it joins a group below and must leave it again for the
  // tests that follow.
  const org = store.get(OrgSchema.typeName, "", "shop")!;
  const sync = [{ collection: "ORG_GROUP_COLLECTION_PRODUTO" }];
  store.put(OrgGroupSchema.typeName, "", { id: "rede", data: { id: "rede", orgIds: ["maker", "shop"], sync } });
  store.put(OrgSchema.typeName, "", { ...org, data: { ...org.data, groupId: "rede" } });
  const theirs = companies.as("maker.admin").records(ProdutoSchema);
  const other = theirs.create({ ...cheese, nome: "Manteiga" });
  // Both companies now share their products, but the code stands for butter at the other one. One
  // code with two meanings links nothing.
  expect(await linked("12345678000195")).toBe("");
  theirs.remove(other.id!);
  theirs.create(cheese, id);
  // With the same cheese under the same id on both sides, the code can be relied on.
  expect(await linked("12345678000195")).toBe(id);
  // What one charges the other would else raise the price in both.
  expect(setsPrices).toBe(false);
  // All sizes have the code: the name tells which one it is.
  const own = companies.as("shop.admin").records(ProdutoSchema);
  own.update(id, { ...own.get(id), variations: { small: { id: "small" } } });
  own.create({ nome: "Queijo em caixa", variation: { parentId: id } }, "small");
  theirs.update("small", { ...theirs.get("small"), situacao: "ATIVO" });
  // The product has a size now, and the name on the note is that of the size, which decides
  // between them.
  expect(await linked("12345678000195")).toBe("small");
  // What the other company has bought there before is the same product here.
  const [pessoa, produtos] = [{ cpfCnpj: "11222333000181" }, [{ codigo: "Q7", produtoId: id }]];
  companies.as("maker.admin").records(NfeSchema).create({ tipo: "nfeentrada", situacao: "ACEITA", pessoa, produtos });
  // The shop has not bought from this supplier by that code. The accepted note of the other
  // company in the group tells which product it means.
  expect(await linked("11222333000181")).toBe(id);
  // Puts the company back as it was before it joined the group.
  store.put(OrgSchema.typeName, "", org);
});

it("knows goods that a shop has entered from a file without barcodes by their whole name", async () => {
  const records = companies.as("shop.admin").records(ProdutoSchema);
  // Two blouses that differ in the last letter. The second one has a barcode, which the note
  // doesn't give.
  const [blouse] = [{}, { codigoBarra: "7891000100103" }].map((more, index) =>
    records.create({
      nome: `Blusa viscose branca ${"MG"[index]}`,
      un: "UN",
      situacao: "ATIVO",
      valorUnitario: 89.9,
      ...more,
    }),
  );
  // Two sacks whose names differ by a comma only: 15 kg and 1.5 kg mustn't be mixed up.
  const [sack] = ["Ração cães 15 kg", "Ração cães 1,5 kg"].map((nome) =>
    records.create({ nome, un: "UN", situacao: "ATIVO", valorUnitario: 169.9 }),
  );
  // Sixty products with nearly the same name crowd the search, so that the right one has to be
  // found among many close matches.
  for (const taste of Array(60).keys()) records.create({ nome: `Ração cães 15 kg nº ${taste}`, situacao: "ATIVO" });
  const names = [..."MGP"].map((size) => `BLUSA VISCOSE BRANCA ${size}`);
  const goods = [...names, "RACAO CAES 15KG"].map((produtoNomeNfe, index) => ({
    codigo: `BV-${index}`,
    produtoNomeNfe,
    un: "UN",
    quantidade: 2,
    valorUnitario: 36,
  }));
  const { chave } = await sendNote(goods, [288]);
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  // M is found by its whole name. G has a barcode in the shop and isn't taken by name alone, and
  // for P there is no product. The sack is found without accents and with "15KG" in one word.
  expect(nfe.produtos!.map(({ produtoId = "" }) => produtoId)).toEqual([blouse!.id, "", "", sack!.id]);
});

it("a new motorcycle comes under its chassis number, as the factory's note tells it", async () => {
  const { id } = await sendNote();
  const { xmlAutorizacao = "" } = (await ask("maker", "GET", `/nfe/${id}`)).nfe;
  const vehicle = "<veicProd><tpOp>1</tpOp><chassi>9C2KC2200LR000123</chassi></veicProd>";
  // The changed XML is only read here and not imported, so it needs no new signature.
  const { note } = readNote(xmlAutorizacao.replace("</prod>", `${vehicle}</prod>`));
  expect(note.produtos).toMatchObject([{ obs: "Nº de série 9C2KC2200LR000123" }]);
});

it("a medicine is registered with its number and its batches, and other notes that wait find it", async () => {
  const shop = companies.as("shop.admin");
  const {
    nfe: { xmlAutorizacao = "" },
  } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
  // Number, access key, batch and supplier's code differ between the two notes, while name and
  // barcode are the same. They thus count as two notes over one medicine.
  const receive = async (number: number, lot: string) => {
    const traced = `<rastro><nLote>${lot}</nLote><qLote>10.000</qLote><dFab>2026-01-10</dFab><dVal>2031-01-09</dVal></rastro><med><cProdANVISA>1057303490013</cProdANVISA><vPMC>19.80</vPMC></med>`;
    const xml = xmlAutorizacao
      .replace("</prod>", `${traced}</prod>`)
      .replace(/<cProd>.*?</, `<cProd>${lot}<`)
      .replace(/<xProd>.*?</, "<xProd>Amoxicilina 500 mg<")
      .replace(/<(cEAN|cEANTrib)>.*?</g, "<$1>7896004100036<")
      .replace(/<nNF>.*?</, `<nNF>${number}<`)
      .replace(/\d{44}/g, (key) => key.slice(0, 25) + String(number).padStart(9, "0") + key.slice(34));
    const {
      nfe: [note],
    } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
      file: fileOf(xml),
      extensao: "xml",
    });
    return note.id!;
  };
  // Both are received before either is accepted, so the second one arrives when the product
  // doesn't exist yet.
  const [first, second] = [await receive(9201, "CZ1"), await receive(9202, "CZ2")];
  const accept = (id: string, cadastraNaoVinculados: boolean) =>
    ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda", cadastraNaoVinculados });
  const {
    nfe: { produtos: [{ produtoId = "" }] = [{}] },
  } = await accept(first, true);
  // The registration number comes from the note, and as the note names a batch, the product is
  // kept by batches from the start.
  expect(shop.records(ProdutoSchema).get(produtoId)).toMatchObject({
    registroMs: "1057303490013",
    hasBatchControl: true,
  });
  // The waiting note has been linked by the acceptance of the first one, without being imported
  // again. It can therefore be accepted without leave to create products.
  expect((await ask("shop", "GET", `/nfe-entrada/${second}`)).nfe.produtos).toMatchObject([{ produtoId, vpmc: 19.8 }]);
  await accept(second, false);
  expect(
    shop
      .records(BatchSchema)
      .list({ match: { productId: produtoId } })
      .map(({ batchNumber, quantity }) => [batchNumber, quantity])
      .sort(),
  ).toEqual([
    ["CZ1", 10],
    ["CZ2", 10],
  ]);
});

it("goods go back in the words of the buyer's own regime, out of the batch that the note names", async () => {
  const shop = companies.as("shop.admin");
  const {
    nfe: { xmlAutorizacao = "" },
  } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
  const traced =
    "<rastro><nLote>RC1</nLote><qLote>10.000</qLote><dFab>2026-01-10</dFab><dVal>2031-01-09</dVal></rastro>";
  // 18% on 1200 are 216 of the company's own tax, and 54 are charged for later sales. The return
  // of four boxes out of ten has to show two fifths of both.
  const taxed =
    "<ICMS><ICMS10><orig>0</orig><CST>10</CST><modBC>3</modBC><vBC>1200.00</vBC><pICMS>18.00</pICMS><vICMS>216.00</vICMS><modBCST>4</modBCST><vBCST>1500.00</vBCST><pICMSST>18.00</pICMSST><vICMSST>54.00</vICMSST></ICMS10></ICMS>";
  const xml = xmlAutorizacao
    .replace("</prod>", `${traced}</prod>`)
    .replace(/<ICMS>.*?<\/ICMS>/s, taxed)
    .replace(/<cProd>.*?</, "<cProd>RC<")
    .replace(/<nNF>.*?</, "<nNF>9301<")
    .replace(/\d{44}/g, (key) => `${key.slice(0, 25)}000009301${key.slice(34)}`);
  const {
    nfe: [{ id = "", produtos: [item = {}] = [] }],
  } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
    file: fileOf(xml),
    extensao: "xml",
  });
  const { id: produtoId = "" } = shop
    .records(ProdutoSchema)
    .create({ nome: "Soro", un: "CX", situacao: "ATIVO", hasBatchControl: true });
  // Five units of an older batch are there already, so the return could leave from the wrong one.
  moveStock(shop, { origem: "AJUSTE", origemId: produtoId }, [
    { lineId: "1", produtoId, quantidade: 5, batch: { batchNumber: "RC0", expirationDate: "2027-01-31T03:00:00Z" } },
  ]);
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
    nfeId: id,
    id: item.id,
    produto: { ...item, produtoId },
  });
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" });
  const { nfe: back } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", {
    ids: [id],
    itensADevolver: [{ id: item.id, un: "CX", quantidadeDevolver: 4 }],
  });
  // Four tenths of 216 are 86.40, and of 54 they are 21.60. The code is 900, as the shop is under
  // the simplified regime. The total is 480 plus 21.60.
  expect(back.produtos).toMatchObject([
    { rastro: [{ lote: "RC1", quantidade: 4 }], impostos: { icms: { cst: "900", valor: 86.4, stValor: 21.6 } } },
  ]);
  expect(back).toMatchObject({ total: 501.6, pessoa: { revenda: true } });
  expect((await ask("shop", "POST", `/nfe/${back.id}/emitir`)).nfe.situacao).toBe("AUTORIZADA");
  const batches = shop.records(BatchSchema).list({ match: { productId: produtoId } });
  // All four units came off the batch that the note names: RC1 falls from ten to six, and RC0
  // keeps its five.
  expect(batches.map(({ batchNumber, quantity }) => [batchNumber, quantity]).sort()).toEqual([
    ["RC0", 5],
    ["RC1", 6],
  ]);
  // What has gone back would leave stock once more.
  expect(await outcome(ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`))).toContain("Cancele-a antes");
  expect(shop.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal).toBe(11);
  // Of several batches, somebody has to say which one goes back.
  const { nfe: next } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", {
    ids: [id],
    force: true,
    itensADevolver: [{ id: item.id, un: "CX", quantidadeDevolver: 1 }],
  });
  const [open = {}] = next.produtos!;
  // The batch is taken out of the draft. With two batches in stock the program can't choose by
  // itself, and issuing is refused.
  const produto = { ...open, rastro: [] };
  await ask("shop", "PUT", `/nfe/produtos/${open.id}`, { nfeId: next.id, id: open.id, produto });
  expect(await outcome(ask("shop", "POST", `/nfe/${next.id}/emitir`))).toContain("qual deles volta ao fornecedor");
});

// Codes of three digits belong to the simplified regime, those of two digits to the normal one. A
// code of the other regime is translated, as "102" to "90", one of the same regime stays, and "61"
// stays under the simplified regime too.
it.each([
  ["10", true, "900"],
  ["60", true, "500"],
  ["500", false, "60"],
  ["102", false, "90"],
  ["20", false, "20"],
  ["101", true, "101"],
  ["61", true, "61"],
])("what came or went under %s goes back from a company (Simples: %s) under %s", (cst, isSimples, back) =>
  expect(situationBack(cst, isSimples)).toBe(back),
);

/**
 * Builds the fields of the issuer's own tax in the order in which the XML has them. A reduction,
 * if any, stands before the base.
 */
const own = (base: string, rate: string, valor: string, reduction = "") =>
  `<modBC>3</modBC>${reduction}<vBC>${base}</vBC><pICMS>${rate}</pICMS><vICMS>${valor}</vICMS>`;
/**
 * The same for the tax that is charged ahead for later sales. Its rate is 18% in all cases below.
 */
const forOthers = (base: string, valor: string, margin = "") =>
  `<modBCST>4</modBCST>${margin}<vBCST>${base}</vBCST><pICMSST>18.00</pICMSST><vICMSST>${valor}</vICMSST>`;
const margin = "<pMVAST>40.00</pMVAST>";
// Code, regime of the shop, code of the return, and amounts. In the first rows 1200 plus 40% makes
// a base of 1680: 18% of it is 302.40, less 216 of own tax leaves 86.40.
it.each([
  ["202", "SIMPLES", "202", forOthers("1680.00", "86.40", margin)],
  ["202", "NORMAL", "30", forOthers("1680.00", "86.40", margin)],
  ["30", "SIMPLES", "203", forOthers("1680.00", "86.40", margin)],
  ["10", "NORMAL", "10", own("1200.00", "12.00", "144.00") + forOthers("1000.00", "36.00")],
  [
    "70",
    "NORMAL",
    "70",
    `${own("600.00", "18.00", "108.00", "<pRedBC>50.00</pRedBC>")}${forOthers("840.00", "43.20", `${margin}<pRedBCST>50.00</pRedBCST>`)}<vBCFCPST>840.00</vBCFCPST><pFCPST>2.00</pFCPST><vFCPST>16.80</vFCPST>`,
  ],
])(
  "goods that came under %s go back from a company (%s) under %s, with what was charged for them",
  async (cst, regimeTributario, cstBack, amounts) => {
    const shop = companies.as("shop.admin");
    const configs = shop.records(ConfigSchema);
    const config = configs.get("shop");
    // Changes the regime for this case only. The former settings are written back before the
    // result is compared, so a wrong result doesn't disturb the next case.
    configs.update("shop", { ...config, dfe: { ...config.dfe, regimeTributario } });
    const {
      nfe: { xmlAutorizacao = "" },
    } = await ask("maker", "GET", `/nfe/${(await sendNote()).id}`);
    // The length of the code decides on the XML: three digits go into an ICMSSN group with CSOSN,
    // two digits into an ICMS group with CST.
    const [group, code] = cst.length === 3 ? [`ICMSSN${cst}`, "CSOSN"] : [`ICMS${cst}`, "CST"];
    const xml = xmlAutorizacao.replace(
      /<ICMS>.*?<\/ICMS>/s,
      `<ICMS><${group}><orig>0</orig><${code}>${cst}</${code}>${amounts}</${group}></ICMS>`,
    );
    const {
      nfe: [{ id = "", produtos: [item = {}] = [] }],
    } = await ask<{ nfe: NfeJson[] }>("shop", "POST", "/nfe-entrada/importa-xml", {
      file: fileOf(xml),
      extensao: "xml",
    });
    await ask("shop", "POST", "/nfe-entrada/aceitar", {
      id,
      naturezaOperacao: "Compra para revenda",
      cadastraNaoVinculados: true,
    });
    // All ten boxes go back, so the amounts have to be exactly those of the purchase, without any
    // share to calculate.
    const { nfe } = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", {
      ids: [id],
      itensADevolver: [{ id: item.id, un: "CX", quantidadeDevolver: 10 }],
    });
    const {
      nfe: { situacao, produtos: [back] = [] },
    } = await ask("shop", "POST", `/nfe/${nfe.id}/emitir`);
    configs.update("shop", config);
    // Missing amounts count as 0, so that a field left out on one side equals a zero on the other.
    const charged = ({ impostos: { icms = {} } = {} }: NfeProdutoJson) =>
      [icms.baseValor, icms.valor, icms.stBaseValor, icms.stValor, icms.stFcpValor].map((value) => Number(value ?? 0));
    expect([situacao, back.impostos!.icms!.cst, charged(back)]).toEqual(["AUTORIZADA", cstBack, charged(item)]);
  },
);

it("instalments that are added or removed again after a lost answer count once", async () => {
  const {
    nfe: { id: nfeId },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: (await sendNote()).chave });
  const values = async (verb: string, path: string, body?: object) =>
    (await ask("shop", verb, `/nfe-entrada/${path}`, body)).nfe.duplicatas!.map(({ valor }) => valor);
  // The second request has the same id with another amount. It replaces the instalment of 40 with
  // one of 50 instead of adding a fourth.
  for (const valor of [40, 50])
    expect(await values("POST", "duplicatas", { nfeId, duplicata: { id: "new", valor } })).toEqual([600, 600, valor]);
  // Removing it a second time finds nothing to remove and gives the same answer, not an error.
  for (let i = 0; i < 2; i++) expect(await values("DELETE", `${nfeId}/duplicatas/new`)).toEqual([600, 600]);
});

it("an instalment keeps what two people change in it", async () => {
  const { nfe } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: (await sendNote()).chave });
  const [read] = nfe.duplicatas!;
  // Each save sends the whole instalment as it was read at first. The mask names the fields that
  // were really changed, so the others are not written.
  const save = (duplicata: object) =>
    ask("shop", "PUT", `/nfe-entrada/duplicatas/${read!.id}`, {
      nfeId: nfe.id,
      duplicata: { ...read, ...duplicata },
      updateMask: { paths: Object.keys(duplicata) },
    });
  await save({ numero: "A" });
  // The second save still carries the old number, yet "A" stays beside the new amount.
  expect((await save({ valor: 599 })).nfe.duplicatas![0]).toMatchObject({ numero: "A", valor: 599 });
});

it("a note that one person refuses while another one accepts it stays accepted", async () => {
  const { chave } = await sendNote();
  const {
    nfe: { id },
  } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  // A delay of a tenth of a second leaves time for the acceptance to overtake the refusal, which
  // is started below without waiting for it.
  switchCounterpart(companies.store, "sefaz", { mode: "slow", seconds: 0.1 });
  const refused = outcome(
    ask("shop", "POST", `/nfe-entrada/${id}/rejeitar`, { motivo: "Mercadoria nunca pedida", desconhecimento: true }),
  );
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Uso e consumo" });
  // The note was pending when the refusal began and accepted when the authority had answered. The
  // state is checked again after the answer, so stock and payables keep their note.
  expect(await refused).toContain("Desfaça o aceite");
  switchCounterpart(companies.store, "sefaz", { mode: "ok" });
  const { nfe } = await ask("shop", "GET", `/nfe-entrada/${id}`);
  expect(nfe.situacao).toBe("ACEITA");
  // What the authority was told is there to read.
  expect(nfe.eventos![0].xml).toMatch(/<cOrgao>91<.*<descEvento>Desconhecimento da Operacao<.*<nProt>\d+</s);
});

describe("a supplier's note that is no delivery, or is none any more", () => {
  /** Also of other kinds than a sale: what a supplier corrects or takes back. */
  async function send(more: NfeJson, quantidade = 10, valorUnitario = 5, of?: NfeJson): Promise<NfeJson> {
    // Sends one line of the same goods, as a sale or as an entry of the supplier. A note given as
    // the last argument is referred to by its key, which ties a correction or return to its
    // purchase.
    const taxes = { manual: true, icms: { origem: "0", cst: "102" }, pis: { cst: "49" }, cofins: { cst: "49" } };
    const item = { codigo: "Q1", produtoNomeNfe: "Queijo em caixa", un: "CX", ncm: "04069020", impostos: taxes };
    const { nfe } = await ask("maker", "POST", "/nfe", {
      nfe: {
        pessoa: { nome: "Shop", cpfCnpj: "11444777000161", endCidadeCod, ...place },
        naturezaOperacao: "VENDA",
        ...more,
        produtos: [{ ...item, quantidade, valorUnitario, cfop: more.tipoOperacao === "e" ? "1202" : "5102" }],
      },
    });
    if (of) await ask("maker", "POST", "/nfe/referencias", { nfeId: nfe.id, referencia: { chave: of.chave } });
    const sent = (await ask("maker", "POST", `/nfe/${nfe.id}/emitir`)).nfe;
    return (await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: sent.chave })).nfe;
  }
  // The supplier cancels his own copy of the note, found by the access key that both share. The
  // shop isn't told by this call.
  const cancel = ({ chave }: NfeJson) => {
    const sent = notes(companies.as("maker.admin")).first({ match: { tipo: "nfe", chave } })!;
    return ask("maker", "POST", `/nfe/${sent.id}/cancelar`, { motivoCancelamento: "Preço errado no pedido" });
  };
  const accept = ({ id }: NfeJson, more: object = {}) =>
    ask("shop", "POST", "/nfe-entrada/aceitar", {
      id,
      naturezaOperacao: "Compra para revenda",
      cadastraNaoVinculados: true,
      entradaAplicaCalculoVendaCusto: true,
      ...more,
    });
  const undo = ({ id }: NfeJson) => ask("shop", "POST", `/nfe-entrada/${id}/desfazer-aceite`);
  const addInstalment = ({ id: nfeId }: NfeJson, valor: number) =>
    ask("shop", "POST", "/nfe-entrada/duplicatas", { nfeId, duplicata: { valor, vencimento: in30Days(1) } });
  // Stock and cost of the first item's product. Several tests here share that product, so they
  // compare with its state before.
  const productOf = ({ produtos: [item] = [] }: NfeJson) => {
    const product = companies.as("shop.admin").records(ProdutoSchema).get(item!.produtoId!);
    return [product.quantidadeEstoqueTotal, product.precoCusto];
  };
  const owed = ({ id }: NfeJson) => sum(payablesOf(id).map(({ valorAberto }) => valorAberto));

  it("confirms once what went back of goods that were billed ahead", async () => {
    const shop = companies.as("shop.admin");
    // Writes CFOP and references straight into the shop's copy, which turns a plain sale into a
    // bill ahead or a delivery.
    const of = (note: NfeJson, cfop: string, referencias: NfeJson["referencias"] = []) =>
      notes(shop).update(note.id!, { ...note, referencias, produtos: note.produtos!.map((one) => ({ ...one, cfop })) });
    const bill = of(await send({}, 10, 100), "5922");
    await addInstalment(bill, 1000);
    await accept(bill);
    const delivery = of(await send({}, 10, 100), "5117", [{ id: "1", chave: bill.chave }]);
    await accept(delivery);
    const itensADevolver = [{ id: delivery.produtos![0]!.id, un: "CX", quantidadeDevolver: 2 }];
    const back = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [delivery.id], itensADevolver });
    await ask("shop", "POST", `/nfe/${back.nfe.id}/emitir`);
    // The delivery has no debt of its own: two boxes at 100 come off its bill of 1000.
    expect(owed(bill)).toBe(800);
    // The supplier confirms the same two boxes with an entry of his own. They are already off the
    // bill, so 800 stays.
    await accept(await send({ tipoOperacao: "e", finalidadeEmissao: "dev" }, 2, 100, delivery));
    expect(owed(bill)).toBe(800);
  });

  it("takes out once what its supplier took back of goods that stand in two lines", async () => {
    const bought = await send({}, 10, 100);
    const [line] = bought.produtos!;
    // The ten boxes are split into lines of four and six, so that the seven taken back can't fit
    // into either of them.
    const produtos = [4, 6].map((quantidade) => ({ ...line, id: `line-${quantidade}`, quantidade }));
    const { nfe } = await accept(notes(companies.as("shop.admin")).update(bought.id!, { ...bought, produtos }));
    const [before] = productOf(nfe);
    await accept(await send({ tipoOperacao: "e", finalidadeEmissao: "dev" }, 7, 100, bought));
    // Exactly seven boxes leave, in units of the product. Neither may the lines be cut to one of
    // them, nor may seven be taken from each.
    expect(Number(before) - Number(productOf(nfe)[0])).toBe(7 * Number(nfe.produtos![0]!.conversaoFator || 1));
  });

  it("moves money, and of the goods only those that its supplier has taken back himself", async () => {
    const plan = companies.as("shop.admin").records(PlanoContaSchema);
    const account = plan.create({ nome: "Compra para revenda", codigo: "5.1", tipo: "D" }).id!;
    const bought = await send({}, 10, 100);
    await addInstalment(bought, 1000);
    const { nfe } = await accept(bought);
    const before = productOf(nfe);
    const complement = await send({ finalidadeEmissao: "com" }, 10, 5, bought);
    await addInstalment(complement, 50);
    await accept(complement);
    // The complement raises the debt by its 50 and moves no goods, although it names ten boxes.
    // The debt of the purchase itself stays apart at 1000.
    expect([productOf(nfe), owed(complement), owed(bought)]).toEqual([before, 50, 1000]);
    const [accountOfBought, accountOfMore] = [bought, complement].map(({ id }) => payablesOf(id)[0]!.planoContaId);
    // The complement is booked on the same account as the purchase that it belongs to.
    expect([Boolean(accountOfBought), accountOfMore]).toEqual([true, accountOfBought]);
    plan.remove(account);
    // Two boxes of twelve go back with a note of the shop; then the supplier writes one of his own over all of them.
    const itensADevolver = [{ id: nfe.produtos![0]!.id, un: "CX", quantidadeDevolver: 2 }];
    const back = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [nfe.id], itensADevolver });
    await ask("shop", "POST", `/nfe/${back.nfe.id}/emitir`);
    const entry = await send({ tipoOperacao: "e", finalidadeEmissao: "dev" }, 10, 100, bought);
    await accept(entry);
    const credits = () => titlesOf(companies.as("shop.admin"), CREDIT, entry.id!).length;
    // The supplier's entry covers all ten boxes, of which two had gone back before. Only eight
    // more leave: 120 pieces in all, nothing is owed, and no claim arises.
    expect([productOf(nfe)[0], owed(bought), credits()]).toEqual([Number(before[0]) - 120, 0, 0]);
    await undo(entry);
    // Undoing the entry leaves the shop's own return in force: 24 pieces are out and 800 are owed.
    expect([productOf(nfe)[0], owed(bought)]).toEqual([Number(before[0]) - 24, 800]);
    await accept(entry);
    expect(owed(bought)).toBe(0);
  });

  it("lowers the debt also where it was accepted before its purchase", async () => {
    const bought = await send({}, 10, 100);
    await addInstalment(bought, 1000);
    const credit = await send({ finalidadeEmissao: "cred", tipoNotaCredito: "04" }, 1, 50, bought);
    // The credit of 50 is accepted while no payable exists yet. It has to wait for the purchase
    // and then lower it to 950, and undoing it gives the 1000 back.
    await accept(credit);
    await accept(bought);
    expect(owed(bought)).toBe(950);
    await undo(credit);
    expect(owed(bought)).toBe(1000);
  });

  // The shop has sent back two boxes. A note over the same two changes nothing, and one over three
  // counts for a single box: 800 becomes 700.
  it.each([
    ["what the company has sent back", 2, 800, "já devolveu"],
    ["one box more", 3, 700, "100,00 a menos"],
  ])("over %s lowers the debt only by what is new", async (_, boxes, left, text) => {
    const bought = await send({}, 10, 100);
    await addInstalment(bought, 1000);
    const { nfe } = await accept(bought);
    const itensADevolver = [{ id: nfe.produtos![0]!.id, un: "CX", quantidadeDevolver: 2 }];
    const back = await ask("shop", "POST", "/nfe-entrada/gerar-devolucao", { ids: [nfe.id], itensADevolver });
    await ask("shop", "POST", `/nfe/${back.nfe.id}/emitir`);
    const { nfe: entry } = await accept(
      await send({ tipoOperacao: "e", finalidadeEmissao: "dev" }, boxes, 100, bought),
    );
    expect([owed(bought), entry.eventos!.map(({ descricao }) => descricao).join()]).toEqual([
      left,
      expect.stringContaining(text),
    ]);
  });

  it("is not accepted once its supplier has cancelled it, and people hear of one that was accepted before", async () => {
    const [late, early] = [await send({}), await send({})];
    await cancel(late);
    // The state is queried at the moment of acceptance, so a cancellation that the shop hasn't
    // heard of still stops it.
    expect(await outcome(accept(late, { emitirEventoConfirmacao: true }))).toContain("O fornecedor cancelou esta nota");
    await addInstalment(early, 50);
    await accept(early);
    await cancel(early);
    // An accepted note is looked at again an hour later, so two hours make that check due. Only
    // the date is faked: timers go on, or the simulated authority could not answer.
    vi.useFakeTimers({ now: Date.now() + 2 * 3_600_000, toFake: ["Date"] });
    await startClock(companies.store)();
    vi.useRealTimers();
    const [title] = payablesOf(early.id);
    // The clock has found the cancellation by itself: the payable is marked and the user gets a
    // notice. Undoing then leads to REJEITADA, as the note can't be accepted any more.
    expect(title!.descricao).toContain("NOTA CANCELADA");
    expect(inboxOf(companies.as("shop.admin"), "shop.admin").at(-1)?.title).toContain("cancelou a NF-e");
    expect((await undo(early)).nfe.situacao).toBe("REJEITADA");
  });

  // In the first case the bill is still open, and the new note asks for 990. In the second it was
  // paid with 1000, which must count for the new note, so nothing is left to pay.
  it.each([
    ["open", 0, 990],
    ["paid", 1000, 0],
  ])(
    "leaves stock and payables with the acceptance of the one in its place, where it was %s",
    async (_, paid, left) => {
      const shop = companies.as("shop.admin");
      const first = await send({}, 10, 100);
      await addInstalment(first, 1000);
      const { produtos: [item] = [] } = (await accept(first)).nfe;
      const state = () => {
        const { quantidadeEstoqueTotal, valorUnitario } = shop.records(ProdutoSchema).get(item!.produtoId!);
        return [quantidadeEstoqueTotal, valorUnitario];
      };
      const before = state();
      const [bill] = payablesOf(first.id);
      if (paid) bookPayment(shop, bill!.id!, { valor: paid });
      await cancel(first);
      // Called directly, in place of waiting for the hourly check.
      cancelledByIssuer(shop, first.id!);
      const second = await send({}, 10, 100);
      await addInstalment(second, paid || left);
      await accept(second);
      // Goods and price are as after the first note, not doubled by the second. The old note owes
      // nothing, and the new one what remains.
      expect([...state(), owed(first), owed(second)]).toEqual([...before, 0, left]);
    },
  );

  it("is confirmed only while it is accepted, and can be accepted after it was refused by mistake", async () => {
    const note = await send({});
    // The authority doesn't answer, so the confirmation stays behind as a mark for the clock. The
    // note is undone and refused before the clock runs.
    switchCounterpart(companies.store, "sefaz", { mode: "silent", seconds: 0 });
    await accept(note, { emitirEventoConfirmacao: true });
    await undo(note);
    switchCounterpart(companies.store, "sefaz", { mode: "ok" });
    await ask("shop", "POST", `/nfe-entrada/${note.id}/rejeitar`, {
      motivo: "Mercadoria nunca pedida",
      desconhecimento: true,
    });
    await startClock(companies.store)();
    const told = () =>
      notes(companies.as("shop.admin"))
        .get(note.id!)
        .eventos?.flatMap(({ codigo }) => (codigo === UNDONE ? [] : codigo));
    // The clock finds the mark, but the note isn't accepted any more, so only the refusal was
    // reported. The events of undoing are left out of the list.
    expect(told()).toEqual(["210220"]);
    // For a note refused by mistake, undoing leads back to PENDENTE, from where it can be accepted
    // and confirmed.
    expect((await undo(note)).nfe.situacao).toBe("PENDENTE");
    await accept(note, { emitirEventoConfirmacao: true });
    expect(told()).toEqual(["210220", "210200"]);
    await undo(note);
    const again = { motivo: "Mercadoria nunca pedida", desconhecimento: true };
    // The refusal was reported before the confirmation, and each is taken once. Repeating it would
    // leave the confirmation as the last word, so the user is told that it can't be changed.
    expect(await outcome(ask("shop", "POST", `/nfe-entrada/${note.id}/rejeitar`, again))).toContain(
      'a última foi "Confirmação da Operação"',
    );
  });

  it("is accepted as it was seen, on a day that the books have", async () => {
    const note = await send({}, 10, 100);
    await addInstalment(note, 500);
    await addInstalment(note, 1500);
    // The sum of the instalments that the user saw is sent along. He saw 500 and there are 2000 by
    // now, so he has to look again.
    expect(await outcome(accept(note, { somaParcelas: 500 }))).toContain("agora somam R$ 2.000,00");
    // Nor does somebody type more than the supplier has billed.
    expect(await outcome(accept(note, { somaParcelas: 2000 }))).toContain("a nota do fornecedor é de R$ 1.000,00");
    const [first, last] = notes(companies.as("shop.admin")).get(note.id!).duplicatas!;
    // 500 and 500 match the note's total of 1000. From here only the date of acceptance can be
    // refused.
    notes(companies.as("shop.admin")).update(note.id!, {
      ...notes(companies.as("shop.admin")).get(note.id!),
      duplicatas: [first!, { ...last, valor: 500 }],
    });
    const on = (entradaDataHoraAceite: string) => outcome(accept(note, { somaParcelas: 1000, entradaDataHoraAceite }));
    expect(await on("2062-01-01T12:00:00Z")).toContain("ainda não chegou");
    expect(await on("2020-01-01T12:00:00Z")).toContain("antes da emissão");
    // Issued and delivered days ago: goods and debts count from the day that was typed.
    const shop = companies.as("shop.admin");
    const moment = new Date(Date.now() - 3 * 86_400_000).toISOString();
    // The issue is moved back as well, since goods can't be accepted before their note was issued.
    notes(shop).update(note.id!, { ...notes(shop).get(note.id!), dataHoraEmissao: moment });
    expect(await on(moment)).toBe("done");
    const moved = shop.records(MovimentoEstoqueSchema).list({ match: { origemId: note.id } });
    const owed = titlesOf(shop, "NFE_ENTRADA", note.id!);
    // One movement of stock and two payables, all dated with the day that was typed and not with
    // today.
    expect([...moved, ...owed].map(({ createdAt }) => createdAt)).toEqual([moment, moment, moment]);
  });

  it.each([
    ["the same month", undefined, [1000, 0, 1]],
    ["the next one", "2027-04-01T20:00:00Z", [0, 1000, 0]],
    ["the same month, by the note in its place", "", [1000, 0, 1]],
  ])(
    "is a purchase of one month, though its acceptance was undone and repeated later, for %s",
    async (_, again, expected) => {
      const shop = companies.as("shop.admin");
      // The costs of two months, each from midnight to midnight at three hours behind UTC. Other
      // tests have booked there as well, so they are compared with the state before.
      const spent = () =>
        ["2027-03", "2027-04"].map((month, index) => {
          const [start, end] = [new Date(`${month}-01T03:00Z`), new Date(`2027-0${index + 4}-01T02:59Z`)];
          return sum(
            Array.from(earnings(shop, { start, end, isCash: false, currency: "BRL" }), ({ amount }) =>
              fromCents(amount),
            ),
          );
        });
      const before = spent();
      const note = await send({}, 10, 100);
      await addInstalment(note, 1000);
      await accept(note);
      let last = note;
      // An empty text marks the case in which the supplier cancels the note and sends another one
      // for the same goods.
      if (again === "") {
        await cancel(note);
        cancelledByIssuer(shop, note.id!);
        last = await send({}, 10, 100);
        await addInstalment(last, 1000);
      }
      const march = new Date().toISOString();
      vi.useFakeTimers({ now: new Date("2027-04-02T12:00:00Z"), toFake: ["Date"] });
      if (last === note) await undo(note);
      // Without a date the repeated acceptance must keep the month of the first one. With a date
      // in April the purchase moves there, and the note in its place is given the first day again.
      await accept(last, { entradaDataHoraAceite: again === "" ? march : again });
      const moved = shop.records(MovimentoEstoqueSchema).list({
        match: { origemId: [note.id!, last.id!] },
        conditions: [{ fieldName: "createdAt", fieldType: "DATE", operator: "LTE", value: "2027-03-31" }],
      });
      vi.useRealTimers();
      // Nor does an inventory of March have other goods than its books.
      const held = sum(moved.map(({ tipo, quantidade = 0 }) => (tipo === "SAIDA" ? -quantidade : quantidade)));
      const times = held / moved[0]!.quantidade!;
      expect([...spent().map((now, month) => Math.round(before[month]! - now)), times]).toEqual(expected);
    },
  );
});

it("refuses documents that are none of the company's business", async () => {
  const send = (xml: string) =>
    outcome(
      ask("maker", "POST", "/nfe-entrada/importa-xml", { file: Buffer.from(xml).toString("base64"), extensao: "xml" }),
    );
  const sent = await sendNote();
  const { nfe } = await ask("maker", "GET", `/nfe/${sent.id}`);
  // The supplier tries to enter his own sale as a purchase, but the note is addressed to the shop.
  expect(await send(nfe.xmlAutorizacao!)).toContain("não foi emitida para a empresa");
  // A document type with entities of its own could make the reader open files, so such XML is
  // refused before anything is read from it.
  expect(await send(`<!DOCTYPE a [<!ENTITY b SYSTEM "file:///etc/passwd">]><a>&b;</a>`)).toContain(
    "definições próprias",
  );
  expect(await send("<nota/>")).toContain("não é o XML");
  // Nobody writes himself what the company owes, and to whom.
  const forged = nfe
    .xmlAutorizacao!.replace(/\d{44}/g, (key) => `${key.slice(0, 25)}000000900${key.slice(34)}`)
    .replace(/<Signature.*<\/Signature>/s, "");
  const file = Buffer.from(forged).toString("base64");
  const taken = outcome(ask("shop", "POST", "/nfe-entrada/importa-xml", { file, extensao: "xml" }));
  expect(await taken).toContain("alterado depois de assinado");
});

it("a note made from goods that arrived gives way to the supplier's own, and is never taken twice", async () => {
  const shop = companies.as("shop.admin");
  // Notes the goods as they arrived, under the number of the supplier's note but with other
  // amounts, 9 × 1.00.
  const arrived = (sent: NfeJson) =>
    expectNote(shop, {
      numero: sent.numero,
      pessoa: { cpfCnpj: "12345678000195" },
      produtos: [{ id: "1", produtoNomeNfe: "Queijo", quantidade: 9, valorUnitario: 1 }],
    });
  const count = () => notes(shop).count({ match: { tipo: "nfeentrada" } });
  // Fetches what earlier tests have left waiting, so that the counts below speak of the notes made
  // here.
  await ask("shop", "POST", "/nfe-entrada/consultar");
  const before = count();

  const first = await sendNote();
  const pending = arrived(first);
  expect(pending).toMatchObject({ situacao: "PENDENTE", total: 9 });
  expect(await ask("shop", "POST", "/nfe-entrada/consultar")).toEqual({ novas: 1 });
  // The pending note keeps its id and takes over key, total and instalments of the supplier's. It
  // counts as new, since it wasn't received before.
  expect(notes(shop).get(pending.id!)).toMatchObject({ chave: first.chave, total: 1200, duplicatas: [{}, {}] });

  const second = await sendNote();
  const accepted = arrived(second);
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id: accepted.id, naturezaOperacao: "Compra para uso e consumo" });
  expect(await ask("shop", "POST", "/nfe-entrada/consultar")).toEqual({ novas: 0 });
  const joined = notes(shop).get(accepted.id!);
  // An accepted note isn't rewritten, as stock and payables rest on it. It gets the key, and an
  // event names both totals, 1200 and 9.
  expect(joined).toMatchObject({ situacao: "ACEITA", chave: second.chave, total: 9 });
  expect(joined.eventos!.at(-1)!.descricao).toMatch(/é de R\$.1\.200,00 \(.*e foi aceita com R\$.9,00/);
  const { nfe: undone } = await ask("shop", "POST", `/nfe-entrada/${accepted.id}/desfazer-aceite`);
  // Once nothing rests on the typed amounts any more, those of the supplier take their place.
  expect(undone).toMatchObject({ situacao: "PENDENTE", total: 1200, duplicatas: [{ valor: 600 }, { valor: 600 }] });

  const third = await sendNote();
  const { nfe: early } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave: third.chave });
  // In the other order the supplier's note is there first, and the arrival finds it instead of
  // making another. Three deliveries make three notes.
  expect(arrived(third).id).toBe(early.id);
  expect(count()).toBe(before + 3);
});

it("an ingredient that is not sold stays without a price", async () => {
  const records = companies.as("shop.admin").records(ProdutoSchema);
  const milk = records.create({ nome: "Queijo para recheio", un: "CX", insumo: true, situacao: "ATIVO" });
  const { chave } = await sendNote();
  const { nfe: note } = await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave });
  const [item] = note.produtos!;
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, {
    nfeId: note.id,
    id: item.id,
    produto: { ...item, produtoId: milk.id, conversaoUn: "CX", conversaoFator: 0, vendaPrecoAvista: 0, margemLucro: 0 },
  });
  await ask("shop", "POST", "/nfe-entrada/aceitar", {
    id: note.id,
    naturezaOperacao: "Compra para industrialização",
    entradaAplicaCalculoVendaCusto: true,
  });
  const { precoCusto, valorUnitario = 0, quantidadeEstoqueTotal } = records.get(milk.id!);
  // The cost of 120 is taken over and ten boxes are in stock, but no price is calculated, although
  // the acceptance asks for it: the product is marked as an ingredient.
  expect([precoCusto, valorUnitario, quantidadeEstoqueTotal]).toEqual([120, 0, 10]);
});

it("what was kept by the box, and is by the piece now, costs a piece's price and comes in boxes no more", async () => {
  const records = companies.as("shop.admin").records(ProdutoSchema);
  const { id = "" } = records.create({ nome: "Queijo fracionado", un: "CX", precoCusto: 120, situacao: "ATIVO" });
  const arrive = async () => {
    const { chave } = await sendNote();
    return (await ask("shop", "POST", "/nfe-entrada/importa-pela-chave", { chave })).nfe;
  };
  const note = await arrive();
  const [item] = note.produtos!;
  // The user has confirmed that one box of the supplier is one unit of the product, which holds as
  // long as the product is kept by the box.
  const produto = { ...item, produtoId: id, conversaoUn: "CX", conversaoFator: 1 };
  await ask("shop", "PUT", `/nfe-entrada/produtos/${item.id}`, { nfeId: note.id, id: item.id, produto });
  await ask("shop", "POST", "/nfe-entrada/aceitar", { id: note.id, naturezaOperacao: "Compra para revenda" });
  // Changing the unit to a piece at 10 makes the average follow from 120 to 10, and the remembered
  // factor of 1 worthless.
  await ask("shop", "PUT", "/produtos", { produto: { ...records.get(id), un: "UN", precoCusto: 10 } });
  const [next] = (await arrive()).produtos!;
  // The next note still finds the product but brings no factor: one box as one piece would be
  // wrong by now.
  expect([next.produtoId, next.conversaoUn, Number(next.conversaoFator ?? 0)]).toEqual([id, "UN", 0]);
  expect(records.get(id).custoMedio).toBe(10);
  // Who puts right a wrong unit and a cost that nobody had typed soundly leaves the average as it is.
  await ask("shop", "PUT", "/produtos", { produto: { ...records.get(id), precoCusto: 0.01 } });
  await ask("shop", "PUT", "/produtos", { produto: { ...records.get(id), un: "KG", precoCusto: 11 } });
  // The cost of 0.01 was no sound basis, so the step from it to 11 doesn't multiply the average,
  // though the unit changes as well.
  expect(records.get(id).custoMedio).toBe(10);
});

it("an own note of another system comes in as it was signed, however its XML is written, and not with another total", async () => {
  const { id } = await sendNote();
  const { xmlAutorizacao: xml = "" } = (await ask("maker", "GET", `/nfe/${id}`)).nfe;
  // Removed from the store, the note looks like one issued with another system, while its XML and
  // the authority's knowledge of it remain.
  companies.store.remove("nfe.Nfe", "maker", id!);
  const take = (text: string, more = {}) =>
    ask<{ nfe: NfeJson[] }>("maker", "POST", "/nfe/importa-xml", {
      ...more,
      file: Buffer.from(text).toString("base64"),
      extensao: "xml",
    });
  // The signature covers the total, so a changed amount no longer fits the digest.
  expect(await outcome(take(xml.replace("<vNF>1200.00", "<vNF>1.00")))).toContain("alterado depois de assinado");
  // Order of attributes, spaces between them and a character written by its number don't change
  // what the XML says. Signatures are taken over a normal form, so this file has to pass.
  const alike = xml
    .replace(/(<infNFe) (Id="\w+") (versao="[\d.]+")/, "$1  $3\n $2 ")
    .replace("<Signature", "\n<Signature")
    .replace("Queijo em caixa", "Queijo&#32;em caixa");
  // Makes sure that the replacements have really taken place. Otherwise the check would run on the
  // unchanged text.
  expect(alike.length).toBeGreaterThan(xml.length + 5);
  const maker = companies.as("maker.admin");
  // Without people in the company, the customer has to be created by the second import and can be
  // counted.
  for (const { id } of maker.records(PersonSchema).list()) maker.records(PersonSchema).remove(id!);
  expect((await take(alike)).nfe).toMatchObject([{ situacao: "AUTORIZADA", total: 1200 }]);

  // The other system counted its goods from 1 on as well.
  const codigoProduto = /<cProd>(.*?)<\/cProd>/.exec(xml)![1];
  // Bears the same code as the cheese of the note but another name, and must not be taken for it.
  const broom = maker.records(ProdutoSchema).create({ nome: "Vassoura", codigoProduto, situacao: "ATIVO" });
  // Asked for later, twice: one customer, one product, one sale.
  const counts = () =>
    [PersonSchema, ProdutoSchema, PedidoSchema].map((schema) => maker.records(schema as typeof PersonSchema).count());
  const before = counts();
  const all = { importaCliente: true, importaTransportador: true, importaProdutos: true, geraPedidos: true };
  // The note is there already, this time with wishes for records. They are added to the stored
  // note, and repeating the request must create nothing more.
  const [first] = (await take(alike, all)).nfe;
  const [again] = (await take(alike, all)).nfe;
  // One more person, product and sale after two imports. The second one finds the sale in the
  // note's origins.
  expect(counts()).toEqual(before.map((count) => count + 1));
  expect(again).toEqual(first);
  const [sale] = maker.records(PedidoSchema).list();
  // The sale has the total of the note, bears its number and belongs to the customer just created.
  expect(sale).toMatchObject({ valorTotal: 1200, nfeNumero: first.numero, pessoa: { id: first.pessoa!.id } });
  expect([first.produtos![0].produtoId, first.origens]).toEqual([sale.produtos![0].produtoId, [`pedido:${sale.id}`]]);
  expect(first.produtos![0].produtoId).not.toBe(broom.id);
});
