/*
 * Checks what sales papers are filled with and which warnings they carry. Hand-built orders go
 * straight to printData or copyText, while orders that need titles, merging or a mail first pass
 * through the routes of one company shared by the whole run. The order of calls matters, because
 * copyText stores a record of the paper under the order's id and a later call can find it. That
 * record outlives its test, so hand-built orders given to copyText have ids of their own. The
 * answer also depends on who asks and how much time has passed, hence the second context and the
 * moved clock.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ReportSchema } from "#schema/report/report_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { orderWarranty } from "../../../src/modules/orders/shared/warranty.ts";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { titles } from "../titles/shared/titles.ts";
import reports from "./orders.reports.ts";
import { copyText, printData } from "./printing.rules.ts";
import { orders } from "./shared/orders.ts";

let shop: TestCompanies;
let ana: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

// The quantity is the total area: 2 pieces × 1.2 m × 0.8 m = 1.92 m². Materials are stored per
// square metre, so 4 eyelets become 4 × 1.92 = 7.68, written as "7,68" in the Brazilian format.
it("names sides, materials and the customer's own numbers of what is cut to size", () => {
  const sign = {
    nome: "Placa",
    un: "M2",
    quantidade: 1.92,
    comprimento: 1.2,
    largura: 0.8,
    pecas: 2,
    composicao: [{ nome: "Ilhós", un: "UN", quantidade: 4 }],
  };
  const order: PedidoJson = {
    tipo: "ped",
    produtos: [sign],
    customerPurchase: { orderNumber: "OC-7", commitmentNumber: "NE-12" },
  };
  // One flag switches both the composition and the column for measures. With it on, the details
  // hold just the material; with it off, the material goes and the measures move below the name,
  // so neither text appears twice.
  const printed = (measures: boolean) => printData(ana, order, { composition: measures, images: false, measures });
  expect(printed(true)).toMatchObject({
    compraCliente: "Pedido OC-7 · Empenho NE-12",
    produtos: [{ medidas: "2 peças de 1,2 × 0,8 m", detalhes: "\n7,68 UN Ilhós" }],
  });
  expect(printed(false).produtos[0]!.detalhes).toBe("\n2 peças de 1,2 × 0,8 m");
});

// The number of the table decides both fields: without it the same surcharge is called "Acréscimo"
// and no table is named.
it("names the table and its service fee on the guests' bill", () => {
  const printed = (order: PedidoJson) => printData(ana, order, { composition: false, images: false });
  const guests = { number: 7, displayName: "Mesa 7" };
  expect([printed({ tipo: "ped", consumptionControl: guests }), printed({ tipo: "ped" })]).toMatchObject([
    { mesa: "Mesa 7", acrescimoNome: "Taxa de serviço" },
    { mesa: undefined, acrescimoNome: "Acréscimo" },
  ]);
});

it("says on every paper and in every mail that a document is cancelled", async () => {
  const {
    pedido: { id = "" },
  } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: { tipo: "ped" } });
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${id}/cancel`, {
    reason: "Desistiu",
  });
  // The answer of the cancel call is printed, since voidText goes by the situation stored in it.
  // For a cancelled document this text also wins over the one for quotes.
  expect(printData(ana, pedido, { composition: false, images: false }).semValor).toBe("CANCELADO");
  // Collects the names of layouts without a text field that is exactly {semValor}. Comparing with
  // an empty list makes a failure name the layouts that would hide the cancellation. A new layout
  // needs this field too.
  expect(
    reports.filter(({ template }) => !JSON.stringify(template).includes('"text":"{semValor}"')).map(({ nome }) => nome),
  ).toEqual([]);
  await shop.call(ana, "POST", `/pedidos/${id}/send-by-email`, { id, destEmail: "rita@exemplo.com" });
  expect(ana.records(MessageSchema).first({ match: { documentId: id } })).toMatchObject({
    title: expect.stringMatching(/^CANCELADO: /),
    content: expect.stringMatching("<h1>CANCELADO</h1>"),
  });
});

it("tells the customer the term that was agreed, until a day is named and the goods are there", async () => {
  const previsaoEntregaDescricao = "até 5 dias úteis depois do sinal";
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", previsaoEntregaDescricao },
  });
  // Lays the extra fields over the saved order without storing them, so the mail sent further down
  // still goes out for an undelivered order.
  const printed = (more: PedidoJson = {}) =>
    printData(ana, { ...pedido, ...more }, { composition: false, images: false }).prazoCombinado;
  expect([printed(), printed({ dataHoraEntrega: new Date().toISOString() })]).toEqual([
    previsaoEntregaDescricao,
    undefined,
  ]);
  await shop.call(ana, "POST", `/pedidos/${pedido.id}/send-by-email`, { id: pedido.id, destEmail: "rita@exemplo.com" });
  expect(ana.records(MessageSchema).first({ match: { documentId: pedido.id } })!.content).toContain(
    `Previsão de entrega: ${previsaoEntregaDescricao}`,
  );
});

// The warranty has to run from the delivery, not from the earlier closing. 90 days after 20
// December 2026 is 20 March 2027; counted from 1 December it would end on 1 March. Both paths are
// compared with the same written date, so they cannot drift together unnoticed.
it("a customer who had paid before reads the same end of his warranty as whoever looks it up in the shop", () => {
  const order: PedidoJson = {
    situacao: "FECHADO",
    dataHoraFechamento: "2026-12-01T12:00:00Z",
    dataHoraEntrega: "2026-12-20T12:00:00Z",
    produtos: [{ id: "a", nome: "Armação", diasGarantia: 90 }],
  };
  const [{ ate }] = printData(ana, order, { composition: false, images: false }).garantias;
  expect([formatDatetime(ate, "DD/MM/YYYY"), orderWarranty(order).dataFim]).toEqual(["20/03/2027", "20/03/2027"]);
});

it("the warranty of a joint service order says which car has which part", async () => {
  const { person } = await shop.call<{ person: PersonJson }>(ana, "POST", "/pessoas", { person: { name: "Caio" } });
  const repair = async (numeroSerie: string, servicoNome: string) => {
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
      pedido: {
        ...{ tipo: "os", os: { numeroSerie }, pessoa: { id: person.id, nome: "Caio" } },
        servicos: [{ servicoNome, quantidade: 1, valorUnitario: 100, diasGarantia: 90 }],
      },
    });
    return pedido.id;
  };
  // The two orders differ in their serial numbers, which the merged order can no longer hold in a
  // single field of its own.
  const ids = [await repair("ABC1D23", "Freios"), await repair("XYZ9W87", "Bateria")];
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", { tipo: "os", ids });
  const { garantias } = printData(ana, pedido, { composition: false, images: false });
  // printData adds a service's observacao below its name, so this holds only if merging has put
  // each machine's serial number there. The line break is part of the name.
  expect(garantias.map(({ nome }) => nome)).toEqual(["Freios\nABC1D23", "Bateria\nXYZ9W87"]);
});

it("goods of an order whose list for the store room was printed have been seen, and a second receipt for a machine says so", async () => {
  const servicos = [{ servicoNome: "Bomba", quantidade: 1, valorUnitario: 689 }];
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "os", servicos },
  });
  await shop.call(ana, "POST", "/pedidos/print", { ids: [pedido.id], modelo: "OsRequisicaoPecas" });
  // Printing the list also goes through noteSeen, which raises pediu to what the order asks for: 1
  // × 689.
  expect(orders(ana).get(pedido.id!).totalVisto?.pediu).toBe(689);
  // This context is given no user, so its user id differs from the administrator's. That makes a
  // paper count as another copy at once, without waiting until ONE_PAPER has passed.
  const other = new Context(shop.store, { orgId: "loja" });
  expect(copyText(other, pedido, "fetching")).toMatch("Outra via");
  // A list of the company's own is one as well.
  const template = JSON.stringify(reports.find(({ nome }) => nome === "PedidoSeparacao")!.template);
  // The module alone does not make this a list for the store room. The rule reads the template and
  // wants a {quantidade field and no amounts, so adding a price to the borrowed layout would
  // change the purpose and break this test.
  ana.records(ReportSchema).create({ nome: "Lista do depósito", modulo: "pedido_impressao", template });
  const { pedido: next } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: { servicos } });
  await shop.call(ana, "POST", "/pedidos/print", { ids: [next.id], modelo: "Lista do depósito" });
  expect(copyText(other, next, "fetching")).toMatch("Outra via");
  const described = { id: "described", tipo: "orc", obs: "Cor a escolher", produtos: [{ id: "a", nome: "Armário" }] };
  // A quote returns before anything is stored, so the second context finds no earlier paper. The
  // notes of the order bring no warning either.
  expect([ana, other].map((context) => copyText(context, described, "fetching"))).toEqual(["", ""]);
  // Receipts have a key of their own, so the list printed above does not count here. This first
  // call is empty but leaves the record that the next line finds.
  expect(copyText(ana, pedido, "receipt")).toBe("");
  expect(copyText(other, pedido, "receipt")).toMatch("Outra via");
});

it("the first paper for goods that were paid long ago, and that nobody was to fetch, says so", () => {
  // One day lies beyond ONE_PAPER, so these sales count as late and the checks for goods already
  // taken along apply.
  const dataHoraFechamento = new Date(Date.now() - 86_400_000).toISOString();
  const sold: PedidoJson = {
    id: "gone",
    situacao: "FECHADO",
    dataHoraFechamento,
    produtos: [{ id: "a", nome: "Telha" }],
  };
  const previsaoEntrega = new Date().toISOString();
  // A promised delivery is what separates this sale from the one above: the goods are still
  // awaited, so they are not reported as gone. These ids are not among the stored orders, so
  // asClosed falls back to the order it is given.
  const later = { ...sold, id: "later", previsaoEntrega };
  expect(copyText(ana, { ...later, pessoa: { nome: "Marta" } }, "fetching")).toBe("");
  // With no name, phone or tax number, nobody can tell whose goods these are, so the paper asks
  // for proof instead.
  expect(copyText(ana, { ...later, id: "anybody" }, "fetching")).toBe("Cliente sem nome: peça o comprovante");
  const noted = { ...later, id: "noted", pessoa: { nome: "Marta" }, obs: "Trocar por um moedor" };
  expect(copyText(ana, noted, "fetching")).toMatch("Entregue só os itens da lista");
  // For the list of a repair the parts count as used in the machine, so the result does not depend
  // on whether a delivery is awaited.
  const repair = { ...sold, id: "repair", tipo: "os", os: { numeroSerie: "X-1001" } };
  expect(copyText(ana, repair, "fetching")).toMatch("sem entrega combinada");
  // The pattern is anchored at both ends, which also rules out the warning about an unnamed
  // customer: goods reported as gone leave that one out.
  expect(copyText(ana, sold, "fetching")).toMatch(/^Venda de .*, sem entrega combinada na hora$/);
});

it("nor does it help to agree on that afterwards, or to merge an order whose goods were fetched", async () => {
  const sold = orders(ana).create({ situacao: "FECHADO", dataHoraFechamento: new Date().toISOString() });
  // Only Date is faked, so real timers keep working. The update below is thereby stored a day
  // after the closing, and asClosed picks the version from before it, which has no pickup.
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  const later = orders(ana).update(sold.id!, { ...sold, delivery: { deliveryMethod: "DELIVERY_METHOD_PICKUP" } });
  expect(copyText(ana, later, "fetching")).toMatch("sem entrega combinada");
  // The real clock must be back before the next orders are made, or their times would lie a day
  // ahead.
  vi.useRealTimers();
  const servicos = [{ servicoNome: "Bomba", quantidade: 1, valorUnitario: 689 }];
  const open = async () =>
    (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: { tipo: "os", servicos } })).pedido;
  const [fetched, other] = [await open(), await open()];
  copyText(ana, fetched, "fetching");
  // The order with the printed list comes second on purpose: merging has to search all sources for
  // a record, not just the first, and copy it to the new order's id.
  const ids = [other.id, fetched.id];
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", { tipo: "os", ids });
  expect(copyText(new Context(shop.store, { orgId: "loja" }), pedido, "fetching")).toMatch("Outra via");
});

it("whoever hands out goods for a paper reads that there is another one, and that they were fetched", async () => {
  const order: PedidoJson = { id: "paid", situacao: "FECHADO", produtos: [{ id: "a", nome: "Telha" }] };
  // The second is the same paper in another layout.
  const papers = [{ ...order, situacao: "PENDENTE" } as const, order, order];
  // The open order returns before a record is made, the first sold one stores it, and the third
  // call finds it from the same user moments ago, which counts as the same paper.
  expect(papers.map((paper) => copyText(ana, paper))).toEqual(["", "", ""]);
  // An hour is more than ONE_PAPER, so even the same user now gets the notice of another copy. The
  // delivery at 12:00 UTC reads 09:00 in the local zone.
  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ["Date"] });
  expect(copyText(ana, { ...order, dataHoraEntrega: "2027-03-30T12:00:00Z" })).toMatch(
    /^Outra via gerada em .*, por .* · Entregue em 30\/03\/2027 09:00$/,
  );
  vi.useRealTimers();
});

it("says on paper and in the note what instalments are by now and when they are due, and leaves out paid ones", async () => {
  const call = <Answer>(verb: string, path: string, body: object) => shop.call<Answer>(ana, verb, path, body);
  const methodOf = async (tipoPagamento: string) => {
    // Only the instalment method posts receivables, so the titles listed below come from it and
    // not from the cash payment.
    const more = { disponivelVenda: true, lancarContasReceber: tipoPagamento === "CREDIARIO" };
    const paymentMethod = { nome: tipoPagamento, tipoPagamento, ...more };
    return (await call<{ paymentMethod: PaymentMethodJson }>("POST", "/payment-method", { paymentMethod }))
      .paymentMethod.id;
  };
  const { person } = await call<{ person: PersonJson }>("POST", "/pessoas", { person: { name: "Rita Souza" } });
  const { produto } = await call<{ produto: ProdutoJson }>("POST", "/produtos", {
    produto: { nome: "Álbum", un: "UN", valorUnitario: 300 },
  });
  const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: person.id }, produtos: [{ produtoId: produto.id, quantidade: 1 }] },
  });
  const dues = ["2027-04-30", "2027-05-30", "2027-06-30"].map((day) => `${day}T12:00:00.000Z`);
  await call("POST", `/pedidos/${pedido.id}/payments`, {
    payments: [
      {
        formaPagamentoId: await methodOf("CREDIARIO"),
        valorPago: 300,
        parcelas: dues.map((vencimento) => ({ vencimento })),
      },
    ],
  });
  // Sorting by due date ties the three names to instalments 1/3, 2/3 and 3/3.
  const [first, second, third] = titles(ana).list({
    match: { pessoaId: person.id },
    orderBy: [{ fieldName: "vencimento" }],
  });
  await call("POST", "/contas/add-pagamento", {
    id: first!.id,
    pagamento: { situacao: "EFETIVADO", valor: 100, formaPagamentoId: await methodOf("DINHEIRO") },
  });
  const vencimento = "2027-06-12T12:00:00.000Z";
  // The mask is built from the keys given, so a change of the amount leaves the due date alone.
  const change = (id: string | undefined, contas: ContasJson) =>
    call("PUT", `/contas/${id}`, { contas, updateMask: { paths: Object.keys(contas) } });
  // The remaining 200 is split anew as 70 + 130, so the paper must read the titles and not the 100
  // each that was first agreed. The first title is paid, has nothing open and drops out, yet the
  // others keep their numbers 2/3 and 3/3.
  await change(second!.id, { vencimento, valor: 70 });
  await change(third!.id, { valor: 130 });
  expect(
    printData(ana, orders(ana).get(pedido.id!), { composition: false, images: false }).vencimentos.map(
      ({ parcela, vencimento: due, valor }) => [parcela, due, valor],
    ),
  ).toEqual([
    ["2/3", vencimento, 70],
    ["3/3", dues[2], 130],
  ]);
  await call("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfe", apenasGerar: true });
  // Unlike the paper, the note also keeps the paid instalment, with its first due date, next to
  // the date that was moved.
  expect(
    ana
      .records(NfeSchema)
      .first({})!
      .duplicatas!.map(({ vencimento: due }) => due),
  ).toEqual([dues[0], vencimento, dues[2]]);

  // The debts are gathered in one bill, and then comes the note of another sale that is in it.
  const { pedido: next } = await call<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: person.id }, produtos: [{ produtoId: produto.id, quantidade: 1 }] },
  });
  const payments = [{ formaPagamentoId: await methodOf("CREDIARIO"), valorPago: 300 }];
  await call("POST", `/pedidos/${next.id}/payments`, { payments });
  // Three debts are open by now: 70 and 130 from the first sale and 300 from the second. After
  // merging, the bill is the customer's one pending title, which the next lookup relies on.
  const open = titles(ana).list({ match: { pessoaId: person.id, situacao: "PENDENTE" } });
  await call("POST", "/contas/mescla", { ids: open.map(({ id }) => id) });
  const bill = titles(ana).first({ match: { pessoaId: person.id, situacao: "PENDENTE" } })!;
  const billed = "2027-05-10T12:00:00.000Z";
  await change(bill.id, { vencimento: billed });
  const request = { ids: [next.id], tipo: "nfe", apenasGerar: true };
  const { nfeId } = (await call<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", request)).pedido;
  // The due date comes from the joint bill, but the amount stays this sale's own 300 and not the
  // sum of all debts in the bill.
  expect(ana.records(NfeSchema).get(nfeId!).duplicatas).toMatchObject([{ vencimento: billed, valor: 300 }]);
});
