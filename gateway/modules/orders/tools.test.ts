/*
 * Checks the actions on orders end to end: requests go to the paths of a test company, and the
 * results are mostly read back from its records. `beforeAll` opens that company once with a
 * product, a payment method and two customers, and the tests then share it, so stock, numbers,
 * settings and open sales left by one are still there for the next. That is why many tests take a
 * value first and compare with it, or cancel their sales at the end. Two tests remove all orders
 * before they check totals. The order of the tests matters in places, such as the renumbering.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { DashboardVendasResponseJson } from "#schema/pedido/tools_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { changeOrder, orders } from "./shared/orders.ts";
import { receivePayments } from "./shared/receiving.ts";

let shop: TestCompanies;
let ana: Context;

// A coffee costs 10, so a plain sale of 5 is worth 50 in the tests below. No opening stock is
// given, so the tests compare differences and not absolute quantities.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana.records(ProdutoSchema).create({ nome: "Café", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "cafe");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  for (const [id, name] of [
    ["rita", "Rita Prado"],
    ["joao", "João Lima"],
  ])
    ana.records(PersonSchema).create({ name }, id);
});
afterAll(() => shop.close());

const post = <T = { pedido: PedidoJson }>(path: string, body: object) =>
  shop.call<T>(ana, "POST", `/pedidos${path}`, body);
const stockOf = (id: string) => Number(ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0);
/**
 * `more` is spread last, so a test can replace the single line of coffee or add fields. The name
 * comes from the person's record, which must exist already.
 */
const sale = async (quantidade: number, pessoa: string, more: object = {}) => {
  const person = ana.records(PersonSchema).get(pessoa);
  return (
    await post("", {
      pedido: {
        tipo: "ped",
        pessoa: { id: person.id, nome: person.name },
        produtos: [{ produtoId: "cafe", quantidade }],
        ...more,
      },
    })
  ).pedido;
};
/**
 * Ids are optional in the JSON types, hence `undefined` in the list. The order of the ids is also
 * the order of the linked documents and of the lines in the result.
 */
const merge = (ids: (string | undefined)[]) => post("/mescla", { tipo: "ped", ids });

it("merges what one customer ordered: goods leave stock once, and money is booked once", async () => {
  const before = stockOf("cafe");
  const [one, other] = [await sale(5, "rita", { obs: "Portão azul" }), await sale(3, "rita")];
  // 20 is paid before the merge, so the merged order is worth 80 and owes 60 without a payment of
  // its own.
  await post(`/${one.id}/payments`, { payments: [{ id: "sinal", formaPagamentoId: "cash", valorPago: 20 }] });
  const { pedido } = await merge([one.id, other.id]);
  expect(pedido).toMatchObject({
    situacao: "PENDENTE",
    valorTotal: 80,
    divida: 60,
    obs: "Portão azul",
    pessoa: { nome: "Rita Prado" },
  });
  expect(pedido.pedidosVinculados!.map(({ numero }) => numero)).toEqual([one.numero, other.numero]);
  // Both sales took their goods when they were created, 5 and 3; the merge must not take them
  // again.
  expect(stockOf("cafe")).toBe(before - 8);
  expect(orders(ana).get(one.id!)).toMatchObject({ situacao: "USADO EM MESCLAGEM", mesclagemId: pedido.id });
  // The debt is now that of the merged order; left on the source as well, it would count twice.
  expect(orders(ana).get(one.id!).divida).toBeUndefined();
  expect(await outcome(merge([one.id, other.id]))).toMatch("situação PENDENTE");

  // One of them did not belong there: both are open again, with what was paid and what was handed over.
  await post(`/${pedido.id}/payments`, { payments: [{ id: "mais", formaPagamentoId: "cash", valorPago: 10 }] });
  await post(`/${pedido.id}/cancel`, { reason: "Engano" });
  // The goods stay out, since the two sales are open again and hold them.
  expect(stockOf("cafe")).toBe(before - 8);
  // The deposit returns to its sale, which owes 50 - 20 = 30. The 10 paid on the merged order
  // itself belongs to neither of them and is booked back.
  expect([one, other].map(({ id }) => orders(ana).get(id!))).toMatchObject([
    { situacao: "PENDENTE", valorTotal: 50, divida: 30, pagamentos: [{ id: "sinal", situacao: "EFETIVADO" }] },
    { situacao: "PENDENTE", valorTotal: 30, divida: 30 },
  ]);
  const again = (await merge([one.id, other.id])).pedido;
  // Reads all cash movements of the company, which works because no earlier test has booked any:
  // 20 as the deposit, 10 on the merged order and -10 from its cancellation. The second merge adds
  // none. Without a comparer `sort` compares as text, which gives the same order for these three
  // values.
  expect(
    ana
      .records(MovimentoCaixaSchema)
      .list()
      .map(({ valor }) => valor)
      .sort(),
  ).toEqual([-10, 10, 20]);
  // The merged order goes first, because a sale that waits in it refuses to be cancelled.
  for (const id of [again.id, one.id, other.id]) await post(`/${id}/cancel`, { reason: "Desistiu" });
  expect(stockOf("cafe")).toBe(before);
});

it("items of sales of several days say of which day they are", async () => {
  const [one, other] = [await sale(1, "rita"), await sale(1, "rita", { previsaoEntrega: "2027-03-29T15:00:00Z" })];
  const { pedido } = await merge([one.id, other.id]);
  // Lines follow the ids given to the merge. The second gets its day from `previsaoEntrega`,
  // written as day and month.
  expect(pedido.produtos!.map(({ obs }) => obs)).toEqual(["31/03", "29/03"]);
  for (const { id } of [pedido, one, other]) await post(`/${id}/cancel`, { reason: "Engano" });
});

it("gives the files of a sale back to it when the merged one is deleted", async () => {
  const [one, other] = [await sale(1, "rita"), await sale(1, "rita")];
  await post(`/${one.id}/files`, {
    files: [{ name: "arte.png", contentType: "image/png", base64Content: "AAAA" }],
  });
  const { pedido } = await merge([one.id, other.id]);
  // The merged order holds the file while it exists, so the file's id is taken from there before
  // the order is deleted.
  const [picture] = pedido.files!;
  await shop.call(ana, "DELETE", `/pedidos/${pedido.id}`);
  expect(orders(ana).get(one.id!)).toMatchObject({ situacao: "PENDENTE", files: [{ id: picture!.id }] });
  // The list on the order is not enough: the file's own record names its owner too, and that has
  // to point back to the sale.
  expect(ana.records(FileSchema).get(picture!.id!).ownerId).toBe(one.id);
  for (const { id } of [one, other]) await post(`/${id}/cancel`, { reason: "Desistiu" });
});

it("merges sales with different warranties: each item keeps what was promised", async () => {
  const one = await sale(1, "joao", { diasGarantia: 30 });
  const other = await sale(1, "joao", { produtos: [{ produtoId: "cafe", quantidade: 1, diasGarantia: 540 }] });
  const { pedido } = await merge([one.id, other.id]);
  // The 30 days stood on the first sale as a whole, the 540 on a line of the second. In the merged
  // order the 30 move down to their line and the whole has none, since one value for both would
  // change what one of the items was promised.
  expect([pedido.diasGarantia ?? 0, pedido.produtos!.map(({ diasGarantia }) => diasGarantia)]).toEqual([0, [30, 540]]);
  await post(`/${pedido.id}/cancel`, { reason: "Engano" });
  for (const { id } of [one, other]) await post(`/${id}/cancel`, { reason: "Desistiu" });
});

it("merges sales for which production works: it goes on for the new one", async () => {
  ana.records(ProdutoSchema).create(
    {
      nome: "Cesta",
      un: "UN",
      valorUnitario: 30,
      situacao: "ATIVO",
      composto: true,
      composicaoFixa: true,
      rendimento: 1,
      composicao: [{ itemId: "cafe", quantidade: 1 }],
    },
    "cesta",
  );
  const cestas = async (quantidade: number) =>
    (
      await post("", {
        pedido: {
          tipo: "ped",
          pessoa: { id: "rita", nome: "Rita Prado" },
          produtos: [{ produtoId: "cesta", quantidade }],
        },
      })
    ).pedido;
  // 6 and 4 baskets together make the planned quantity of 10 below.
  const sales = [await cestas(6), await cestas(4)];
  type Made = { productionOrder: ProductionOrderJson };
  const {
    productionOrder: { id = "" },
  } = await shop.call<Made>(ana, "POST", "/production/orders", {
    productionOrder: { productId: "cesta", plannedQuantity: 10 },
  });
  // Ties the production order to one line of each sale, so that the merge has demands to carry
  // over.
  const demands = sales.map((order) => ({
    saleOrderId: order.id,
    saleOrderItemId: order.produtos![0].id,
    quantity: order.produtos![0].quantidade,
  }));
  await shop.call(ana, "POST", `/production/orders/${id}/demands`, { demands });
  const { pedido } = await merge(sales.map((order) => order.id));
  const wanted = async () =>
    (await shop.call<Made>(ana, "GET", `/production/orders/${id}`)).productionOrder.demands?.map(
      ({ saleOrderId, quantity }) => [saleOrderId, quantity],
    );
  // Two demands and not one of 10: both lines live on in the merged order, and a demand belongs to
  // a line.
  expect(await wanted()).toEqual([
    [pedido.id, 6],
    [pedido.id, 4],
  ]);
  await post(`/${pedido.id}/cancel`, { reason: "Engano" });
  // Cancelling the merged order hands the demands back to the sales with their quantities; once
  // the sales are cancelled too, none is left.
  expect(await wanted()).toEqual(sales.map((order) => [order.id, order.produtos![0].quantidade]));
  for (const { id: saleId } of sales) await post(`/${saleId}/cancel`, { reason: "Desistiu" });
  expect(await wanted()).toEqual([]);
});

it("merges nobody's orders with somebody else's, nor those of two vehicles", async () => {
  const [one, other] = [await sale(1, "rita"), await sale(1, "joao")];
  expect(await outcome(merge([one.id, other.id]))).toMatch("mesmo cliente");
  expect(await outcome(merge([one.id, one.id]))).toMatch("pelo menos dois");
  const [car, truck] = [
    await sale(1, "rita", { postoPlaca: "ABC1D23" }),
    await sale(1, "rita", { postoPlaca: "XYZ9K88" }),
  ];
  expect(await outcome(merge([car.id, truck.id]))).toMatch("veículos diferentes");
  // A refused merge must leave its sales as they were. The four of this test stay open and are
  // among those that a later test renumbers.
  expect(orders(ana).get(one.id!).situacao).toBe("PENDENTE");
});

it("keeps a sale that waits in a merged one: its payment would have nowhere to go back", async () => {
  const [one, other] = [await sale(5, "rita"), await sale(3, "rita")];
  await post(`/${one.id}/payments`, { payments: [{ id: "entrada", formaPagamentoId: "cash", valorPago: 20 }] });
  const { pedido } = await merge([one.id, other.id]);
  const remove = (id: string) => outcome(shop.call(ana, "DELETE", `/pedidos/${id}`));
  // The 20 sits on the merged order for now, so deleting its source would leave the money without
  // a sale to return to. The message names the order that has to be cancelled first.
  expect(await remove(one.id!)).toMatch(`Cancele antes Pedido Nº ${pedido.numero}`);
  expect(await outcome(post(`/${one.id}/cancel`, { reason: "Engano" }))).toMatch("mescla");
  await post(`/${pedido.id}/cancel`, { reason: "Engano" });
  // 50 less the 20 that came back from the merged order.
  expect(orders(ana).get(one.id!)).toMatchObject({ situacao: "PENDENTE", divida: 30 });
  for (const { id } of [one, other]) await post(`/${id}/cancel`, { reason: "Desistiu" });
});

it("merges what goes to one place only, or a building site would wait for its goods", async () => {
  const to = (address: string) => sale(1, "rita", { delivery: { address: { address, number: "10", city: "Itu" } } });
  const [site, other, home] = [await to("Rua Nova"), await to("Av. Brasil"), await sale(1, "rita")];
  expect(await outcome(merge([site.id, other.id]))).toMatch("endereços de entrega diferentes");
  // The sale without an address is named first, yet the result has the address of the second: a
  // missing address is no conflict and is filled in.
  expect((await merge([home.id, site.id])).pedido.delivery?.address?.address).toBe("Rua Nova");
});

it("merges no two sales of controlled medicines: each is reported with its own prescription", async () => {
  const medicine = { nome: "Amoxicilina", un: "CX", valorUnitario: 30, situacao: "ATIVO", classeTerapeutica: 1 };
  ana.records(ProdutoSchema).create({ ...medicine, tipoReceituario: 5 }, "amoxicilina");
  const prescribed = (numero: string) =>
    sale(1, "rita", {
      produtos: [{ produtoId: "amoxicilina", quantidade: 1 }],
      farmacia: { receita: { numero, tipo: 5, prescritorNome: "Dra. Lia", pacienteNome: "Rita" } },
    });
  const [one, other, coffee] = [await prescribed("101"), await prescribed("102"), await sale(1, "rita")];
  expect(await outcome(merge([one.id, other.id]))).toMatch("medicamentos com receita");
  // One prescription is allowed in a merge and goes along to the new order. Sale 102 can still be
  // used here, because the refused merge left it open.
  expect((await merge([coffee.id, other.id])).pedido.farmacia?.receita?.numero).toBe("102");
});

it("lets another customer take a sale whose note was never sent, and refuses once it was", async () => {
  const { id = "" } = await sale(1, "rita");
  const change = (nome: string) =>
    shop.call(ana, "PUT", `/pedidos/${id}`, {
      id,
      pedido: { pessoa: { id: "joao", nome } },
      updateMask: { paths: ["pessoa"] },
    });
  // Writes the fields of the note straight into the record, so no real one has to be sent. The
  // sale stays open with note 3 afterwards, and the start number in the renumbering test depends
  // on that.
  const note = (nfeSituacao: string) =>
    orders(ana).update(id, { ...orders(ana).get(id), nfeId: "nota", nfeNumero: 3, nfeSituacao });
  note("DIGITADA");
  await change("João Lima");
  // This is the state of the note, not of the order, and it already counts as sent. The change
  // that follows alters just the customer's name, and even that is refused.
  note("PENDENTE");
  expect(await outcome(change("Outro"))).toMatch("NF-e 3 emitida");
});

it("puts the right product into closed sales: stock follows, and what was paid stays", async () => {
  ana.records(ProdutoSchema).create({ nome: "Chá", un: "CX", valorUnitario: 25, situacao: "ATIVO" }, "cha");
  const { id = "" } = await sale(2, "rita");
  // Pays the full 2 × 10, which closes the sale.
  await post(`/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 20 }] });
  const before = [stockOf("cafe"), stockOf("cha")];
  await post("/correcao-movimentacao", { ids: [id], produtoOrigemId: "cafe", produtoDestinoId: "cha" });
  // Name and unit come from the tea, the price from the old line: 2 × 10 stays 20, although tea
  // lists at 25.
  expect(orders(ana).get(id)).toMatchObject({
    situacao: "FECHADO",
    valorTotal: 20,
    produtos: [{ produtoId: "cha", nome: "Chá", un: "CX", quantidade: 2, valorUnitario: 10, numeroItem: 1 }],
  });
  // The correction moves goods even though the sale is closed: two coffees come back and two teas
  // leave.
  expect([stockOf("cafe"), stockOf("cha")]).toEqual([before[0] + 2, before[1] - 2]);
});

it("reminds the customer of a quote once before its end and once after it, and never who has answered", async () => {
  const { remindCustomers } = await import("./reminders.rules.ts");
  // Later tests need this configuration too, for the days of notice and for the price table, so it
  // has to stay in place.
  ana
    .records(ConfigSchema)
    .create({ nome: "Loja", vendas: { orcamentoLembreteCliente: true, orcamentoDiasAvisoValidade: 3 } }, "loja");
  const quote = (more: object = {}) =>
    post("", {
      pedido: {
        tipo: "orc",
        lembreteCliente: true,
        validade: "2031-05-20T12:00:00-03:00",
        pessoa: { nome: "Rita", email: "rita@x.example" },
        ...more,
      },
    });
  const { id = "" } = (await quote()).pedido;
  // Has neither e-mail nor phone, so this quote adds nothing to the counts below.
  const other = (await quote({ pessoa: { nome: "João" } })).pedido;
  const messages = () =>
    ana
      .records(MessageSchema)
      .list({ match: { documentId: id } })
      .map(({ title }) => title);
  const counts = [];
  // The quote ends on the 20th and the notice is 3 days: nothing on the 16th, one message on the
  // 17th, no second one that day or the next, one on the 21st after the end, then none.
  for (const day of ["05-16", "05-17", "05-17", "05-18", "05-21", "05-22", "05-29"])
    counts.push(await remindCustomers(ana, new Date(`2031-${day}T09:40:00-03:00`)));
  expect(counts).toEqual([0, 1, 0, 0, 1, 0, 0]);
  expect(messages().sort()).toEqual([expect.stringMatching("vale até 20/05/2031"), expect.stringMatching("venceu")]);
  // By hand, whatever went out before.
  expect(await post(`/${id}/reminder`, {})).toMatchObject({
    event: { description: "Lembrete da validade enviado para o e-mail rita@x.example" },
  });
  expect(await outcome(post(`/${other.id}/reminder`, {}))).toMatch("sem e-mail e sem telefone");
});

it("no longer reminds of a quote whose customer took the other one, or bought at the till", async () => {
  const { remindCustomers } = await import("./reminders.rules.ts");
  const quote = async (id: string, quantidade: number) => {
    // The customer `other` gets two quotes, so the second call finds the person already there.
    if (!ana.records(PersonSchema).find(id)) ana.records(PersonSchema).create({ name: id }, id);
    const pessoa = { id, nome: id, email: `${id}@x.example` };
    const produtos = [{ produtoId: "cafe", quantidade }];
    const validade = "2032-05-20T12:00:00-03:00";
    return (await post("", { pedido: { tipo: "orc", lembreteCliente: true, validade, pessoa, produtos } })).pedido;
  };
  const taken = await quote("other", 5);
  // Leaves out the quote that is turned into an order: these are the same customer's second quote
  // and those of two other customers.
  const ids = [await quote("other", 4), await quote("till", 6), await quote("waits", 6)].map(({ id }) => id!);
  await post(`/${taken.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  // Four coffees are bought where six were quoted; the quantity differs, yet the quote counts as
  // settled.
  const bought = await sale(4, "till");
  await post(`/${bought.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  // A regular customer who buys other things goes on thinking about it.
  ana.records(ProdutoSchema).create({ nome: "Caneca", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "caneca");
  const usual = await sale(4, "waits", { produtos: [{ produtoId: "caneca", quantidade: 8 }] });
  await post(`/${usual.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 80 }] });
  // Nothing runs on the 17th, the first day of the notice, so the message goes out on the 18th
  // instead. With the one on the 21st this makes 2 for `waits`.
  for (const day of [18, 19, 21]) await remindCustomers(ana, new Date(`2032-05-${day}T09:00:00-03:00`));
  const told = (id: string) => ana.records(MessageSchema).count({ match: { documentId: id } });
  expect(ids.map(told)).toEqual([0, 0, 2]);
});

it("renumbers open orders from a number on, past those that are taken", async () => {
  const [one, other, closed] = [await sale(1, "rita"), await sale(1, "joao"), await sale(1, "rita")];
  // The number is set in the record while the sale is open; the payment then closes the sale, so
  // 901 stays taken.
  orders(ana).update(closed.id!, { ...orders(ana).get(closed.id!), numero: 901 });
  await post(`/${closed.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 10 }] });
  const numbers = () => [one, other, closed].map(({ id }) => orders(ana).get(id!).numero);
  const open = orders(ana).count({ match: { tipo: "ped", situacao: "PENDENTE" } });
  // One open order from an earlier test has a sent note and keeps its number. So if `open` is 10,
  // seven older orders are renumbered before these two: start 893 gives them 893 to 899, then
  // `one` gets 900 and `other` skips the closed 901 and gets 902.
  const start = 901 - (open - 2);
  const before = numbers();
  expect(await post("/renumerar", { startNumber: start, tipo: "ped", validateOnly: true })).toMatchObject({
    lastNumber: 902,
  });
  expect(numbers()).toEqual(before);
  expect(await post("/renumerar", { startNumber: start, tipo: "ped" })).toMatchObject({ lastNumber: 902 });
  expect(numbers()).toEqual([900, 902, 901]);
  expect((await sale(1, "rita")).numero).toBe(903);
});

it("leaves its number to what has been paid in part or sent: receipts and the customer name it", async () => {
  const [paid, sent] = [await sale(2, "rita"), await sale(2, "rita")];
  // 5 of 20 leaves the sale open, so it is the payment and not the state that keeps its number.
  await post(`/${paid.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 5 }] });
  await post(`/${sent.id}/send-by-email`, { destEmail: "rita@x.example" });
  await post("/renumerar", { startNumber: 3000, tipo: "ped" });
  expect([paid, sent].map(({ id = "" }) => orders(ana).get(id).numero)).toEqual([paid.numero, sent.numero]);
});

it("goes on counting behind the last new number, and whoever names a document names its new one", async () => {
  const quote = (await post("", { pedido: { tipo: "orc", produtos: [{ produtoId: "cafe", quantidade: 1 }] } })).pedido;
  const { pedido } = await post(`/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  const numero = () => orders(ana).get(pedido.id!).numero;
  await post("/renumerar", { startNumber: 5000, tipo: "ped" });
  expect(numero()).toBeGreaterThanOrEqual(5000);
  // Goes down again from 5000. If the counter stayed up there, the next sale would not get
  // `lastNumber` + 1. The order is the newest one that can be renumbered, so the last number is
  // its own.
  const { lastNumber } = await post<{ lastNumber: number }>("/renumerar", { startNumber: 1000, tipo: "ped" });
  expect([numero(), (await sale(1, "rita")).numero]).toEqual([lastNumber, lastNumber + 1]);
  // The quote is of another type and is not renumbered; what changes in it is the link to the
  // order.
  expect(orders(ana).get(quote.id!).pedidosVinculados).toMatchObject([{ pedidoId: pedido.id, numero: lastNumber }]);
});

it("a discount takes no more than its own sale costs, nor does it after a merge", async () => {
  // 2 × 10 = 20 is the limit: one cent more is refused, while the next line gives away the whole
  // sale.
  expect(await outcome(sale(2, "rita", { descontoValor: 20.01 }))).toMatch("passa do total");
  const [free, other] = [await sale(2, "rita", { descontoValor: 20 }), await sale(3, "rita")];
  const [line] = free.produtos!;
  // With one coffee left the sale is worth 10, and its discount is cut from 20 to that. Merged
  // with the other 30 this makes 40 - 10 = 30; an uncut discount would take 10 from the other sale
  // as well.
  await shop.call(ana, "PUT", `/pedidos/${free.id}/produtos/${line.id}`, { product: { ...line, quantidade: 1 } });
  expect((await merge([free.id, other.id])).pedido).toMatchObject({ descontoValor: 10, valorTotal: 30 });
});

it("computes commissions anew where asked, and otherwise keeps those of closed sales and of people's own hand", async () => {
  const seller = (comissao: number) =>
    ana.records(PersonSchema).update("joao", { ...ana.records(PersonSchema).get("joao"), vendedor: { comissao } });
  seller(10);
  const [open, closed] = [
    await sale(5, "rita", { vendedor: { id: "joao" } }),
    await sale(5, "rita", { vendedor: { id: "joao" } }),
  ];
  await post(`/${closed.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 50 }] });
  seller(20);
  // Saves the closed sale once more after the rate has changed; its commission must stay at 10% of
  // 50.
  await shop.call(ana, "PUT", `/pedidos/${closed.id}`, {
    pedido: { obs: "Retira amanhã" },
    updateMask: { paths: ["obs"] },
  });
  const earned = () => [open, closed].map(({ id }) => orders(ana).get(id!).comissaoValor);
  expect(earned()).toEqual([5, 5]);
  const again = (more: object) => post<object>("/recalcular-comissao", { ids: [open.id, closed.id], ...more });
  // The open sale now earns 20% of 50, which is 10. The closed one is counted as ignored until
  // `incluirFechados` asks for it.
  expect(await again({})).toMatchObject({ recalculados: 1, ignorados: 1 });
  expect(earned()).toEqual([10, 5]);
  expect(await again({ incluirFechados: true })).toMatchObject({ recalculados: 2 });
  expect(earned()).toEqual([10, 10]);
});

it("sums the months by the day of closing, without offers and merged documents", async () => {
  // Clears what earlier tests left behind, since the totals below are exact.
  for (const { id = "" } of orders(ana).list()) orders(ana).remove(id);
  const paid = await sale(5, "rita", { descontoValor: 10 });
  await post(`/${paid.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
  await merge([(await sale(1, "rita")).id, (await sale(2, "rita")).id]);
  // The bank's file tells today of what was paid yesterday.
  const createdAt = new Date(Date.now() - 86_400_000).toISOString();
  // Just `Date` is faked; real timers keep running, so the awaited requests can finish.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(createdAt) });
  const earlier = await sale(1, "rita");
  const atDoor = await sale(1, "rita");
  const planned = { formaPagamentoId: "cash", valorPago: 10 };
  // The payment is planned but not posted, so this sale of yesterday stays open until it is
  // effectuated under the real clock, and counts for today.
  await post(`/${atDoor.id}/payments`, { payments: [planned], skipFinancialPostings: true });
  vi.useRealTimers();
  await post(`/${atDoor.id}/effectuate`, {});
  // Received now, but with yesterday's time in the payment, so this sale counts for yesterday.
  changeOrder(ana, earlier.id!, (order) =>
    receivePayments(ana, order, [{ id: "linha", formaPagamentoId: "cash", valorPago: 10, createdAt }]),
  );
  await post("", { pedido: { tipo: "orc", produtos: [{ produtoId: "cafe", quantidade: 9 }] } });
  const { meses = [], hoje, mediaMensal, curvaAbc } = await post<DashboardVendasResponseJson>("/dashboard-vendas", {});
  expect(meses).toHaveLength(12);
  // Invoiced are 50 - 10 = 40, plus 10 and 10, which is 60 from 3 sales. Today has 40 and the 10
  // of `atDoor`, so 50. Neither the 100 handed over for 40 nor the quote of 90 shows up, and the
  // merged 30 are still pending.
  expect(meses.at(-1)).toMatchObject({
    faturado: { total: 60, quantidade: 3 },
    pendente: { total: 30, quantidade: 1 },
    porDocumento: [{ documento: "ped" }],
  });
  expect([hoje?.total, mediaMensal, curvaAbc]).toEqual([
    50,
    60,
    [expect.objectContaining({ nome: "Café", valor: 60, percentual: 100, classe: "A" })],
  ]);
});

it("answers under a type's own path for documents of that type alone", async () => {
  const order = await sale(1, "rita");
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/authorized-sales", {
    pedido: { tipo: "ped", produtos: [{ produtoId: "cafe", quantidade: 2 }] },
  });
  // The path decides the type, whatever the body says, and documents of this type have their own
  // numbers from 1 on.
  expect(pedido).toMatchObject({ tipo: "TIPO_AUTHORIZATION", numero: 1, valorTotal: 20 });
  const { pedidoList } = await shop.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/authorized-sales/list", {
    types: ["ped"],
    filter: {},
  });
  // The type in the request gives way to that of the path here as well: the ordinary sale is not
  // in the list.
  expect(pedidoList.map(({ id }) => id)).toEqual([pedido.id]);
  expect(await outcome(shop.call(ana, "POST", `/authorized-sales/${order.id}/cancel`, { reason: "x" }))).toMatch(
    "não está entre os deste tipo",
  );
  expect(await outcome(shop.call(ana, "GET", `/quotes/${pedido.id}`))).toMatch("não está entre os deste tipo");
});

it.each([
  ["orc", "produtos", { product: { produtoId: "cafe", quantidade: 1 } }, "done"],
  ["ped", "produtos", { product: { produtoId: "cafe", quantidade: 1 } }, "não é um orçamento"],
  ["ped", "servicos", { service: { servicoNome: "Entrega", quantidade: 1, valorUnitario: 5 } }, "não é um orçamento"],
])("whoever fills quotes alone: %s, %s", async (tipo, lines, line, answer) => {
  const { pedido } = await post("", { pedido: { tipo } });
  // `outcome` gives `done` for a call that succeeds and the message for one that is refused, so
  // both kinds of row fit one check.
  expect(await outcome(shop.call(ana, "POST", `/quotes/${pedido.id}/${lines}`, line))).toMatch(answer);
});

it("reports what was sold, without what was merged or cancelled", async () => {
  for (const { id = "" } of orders(ana).list()) orders(ana).remove(id);
  await merge([(await sale(1, "rita")).id, (await sale(2, "rita", { descontoValor: 3 })).id]);
  await post(`/${(await sale(4, "joao")).id}/cancel`, { reason: "x" });
  // The report arrives as JSON text inside the JSON answer, so it is parsed a second time.
  const report = async (reportType: string) =>
    JSON.parse(
      (await post<{ response: { data: string } }>("/report", { reportType, listRequest: { types: ["ped"] } })).response
        .data,
    ).data;
  // Three coffees less the discount of 3 make 27. The two merged sales and the cancelled 4 would
  // raise both figures if they were counted.
  expect(await report("REPORT_TYPE_PRODUCTS")).toEqual([
    expect.objectContaining({ nome: "Café", quantidade: 3, valor: 27 }),
  ]);
  const [row, ...others] = await report("REPORT_TYPE_SALES");
  expect([row.valorTotal, row.pessoa, others]).toEqual([27, { nome: "Rita Prado" }, []]);
  const paid = await sale(1, "rita");
  await post(`/${paid.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 50 }] });
  // 50 is handed over for a sale of 10, and the report shows the 10 that was kept.
  expect(await report("REPORT_TYPE_PAYMENTS"), "without the change").toEqual([
    expect.objectContaining({ numero: paid.numero, valor: 10 }),
  ]);
});

it("forgets the vehicle with its carrier", async () => {
  const vehicle = { vehiclePlate: "ABC1D23", vehicleUf: "MG", vehicleRntc: "12345678" };
  const { id } = await sale(1, "rita", {
    delivery: { carrierPersonId: "rita", carrierName: "Rita Prado", ...vehicle },
  });
  const carriedBy = async (carrierPersonId: string) => {
    await post("/transportadora", { ids: [id], carrierPersonId });
    return orders(ana).get(id!).delivery;
  };
  expect(await carriedBy("rita")).toMatchObject(vehicle);
  // Naming the same carrier again has kept the vehicle, while another person clears its three
  // fields. No name is sent, so João's comes from his record.
  const { carrierName, vehiclePlate, vehicleUf, vehicleRntc } = (await carriedBy("joao"))!;
  expect([carrierName, vehiclePlate, vehicleUf, vehicleRntc]).toEqual(["João Lima", undefined, undefined, undefined]);
});

it("a sale that leaves its merge costs the whole again, if the payment with a discount was cancelled meanwhile", async () => {
  const pix = { nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5, disponivelVenda: true };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(pix);
  const [one, other] = [await sale(20, "joao"), await sale(1, "joao")];
  // 95 by Pix settles 100 of the 200, because 5% is taken off the part it pays.
  await post(`/${one.id}/payments`, { payments: [{ formaPagamentoId, valorPago: 95 }] });
  const { pedido } = await merge([one.id, other.id]);
  await post(`/${pedido.id}/payments/${pedido.pagamentos![0]!.id}/cancel`, { reason: "Engano" });
  await post(`/${pedido.id}/cancel`, { reason: "Engano" });
  // The discount of 5 came with the payment. Once that is cancelled the sale is back at 200,
  // although it had the discount when it went into the merge.
  expect(orders(ana).get(one.id!)).toMatchObject({ situacao: "PENDENTE", valorTotal: 200, divida: 200 });
});

it("a planned Pix takes its 5% off what is left of the order, and off the whole once its items are back", async () => {
  const pix = { nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5, disponivelVenda: true };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(pix);
  const { id, produtos } = await sale(20, "joao");
  // 190 is 200 less 5%. The payment is just planned, so the sale stays open and its items can
  // still change.
  await post(`/${id}/payments`, { payments: [{ formaPagamentoId, valorPago: 190 }], skipFinancialPostings: true });
  const totals: unknown[] = [];
  for (const quantidade of [10, 20, 30, 2]) {
    const product = { ...produtos![0]!, quantidade };
    await shop.call(ana, "PUT", `/pedidos/${id}/produtos/${product.id}`, { product });
    totals.push(orders(ana).get(id!).valorTotal);
  }
  // 10 cost 95, 20 cost 190 and 2 cost 19, with 5% off the whole. At 30 the planned 190 still
  // covers 200 of the 300, so the discount stays at 10 and the total is 290.
  expect(totals).toEqual([95, 190, 290, 19]);
  // Where only a trifle is left meanwhile, it is still 5%.
  const bag = ana.records(ProdutoSchema).create({ nome: "Sacola", un: "UN", valorUnitario: 0.6, situacao: "ATIVO" }).id;
  // `productId` becomes the id of the line, under which it is deleted further down.
  await post(`/${id}/produtos`, { productId: "bag", product: { produtoId: bag, quantidade: 1 } });
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/${produtos![0]!.id}`);
  // Just the bag is left: 0.60 × 0.95 = 0.57.
  expect(orders(ana).get(id!).valorTotal).toBe(0.57);
  await post(`/${id}/produtos`, { productId: "other", product: { produtoId: "cafe", quantidade: 2 } });
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/bag`);
  // Two coffees remain, 20 less 5%, and the planned payment has followed down to 19, so
  // effectuating it closes the sale.
  expect((await post(`/${id}/effectuate`, {})).pedido).toMatchObject({ situacao: "FECHADO", valorTotalPago: 19 });
});

it("links documents by hand, and keeps what was merged together", async () => {
  // The third sale is another customer's, which a merge would refuse but a link made by hand
  // accepts.
  const [one, other, third] = [await sale(1, "joao"), await sale(1, "joao"), await sale(1, "rita")];
  const { pedido } = await merge([one.id, other.id]);
  const linked = async (work: Promise<{ pedido: PedidoJson }>) =>
    (await work).pedido.pedidosVinculados?.map(({ numero }) => numero);
  const path = `/pedidos/${pedido.id}/vinculado`;
  expect(await linked(shop.call(ana, "POST", path, { pedidoVinculado: { pedidoId: third.id } }))).toContain(
    third.numero,
  );
  // Just the link made by hand goes; the two merged sales stay linked, in their order.
  expect(await linked(shop.call(ana, "DELETE", `${path}/${third.id}`))).toEqual([one.numero, other.numero]);
  expect(await outcome(shop.call(ana, "DELETE", `${path}/${one.id}`))).toMatch("foi mesclado aqui");
});

it("the copy of a sale that was paid by card costs what it does in cash", async () => {
  const coffee = ana.records(ProdutoSchema).get("cafe");
  ana.records(ProdutoSchema).update("cafe", { ...coffee, precoVendaAprazo: 12 });
  const { id } = await sale(2, "joao");
  // Puts the sale on the price table at 12, so it costs 24. The copy is made while that price
  // still exists and yet goes back to 10 each, 20 in all.
  const { pedido } = await post(`/${id}/aplica-tabela-preco`, { tabelaPreco: "aprazo", porForma: true });
  const copy = await post(`/${id}/clone`, {});
  // Coffee gets its old record back before the check, so a failure here doesn't carry the second
  // price into later tests.
  ana.records(ProdutoSchema).update("cafe", coffee);
  expect([pedido, copy.pedido].map(({ valorTotal }) => valorTotal)).toEqual([24, 20]);
});

it("shows quick products at the price that the counter charges", async () => {
  const configs = ana.records(ConfigSchema);
  // Uses the configuration that the reminder test created, and puts it back unchanged before the
  // check.
  const config = configs.get("loja");
  configs.update("loja", { ...config, vendas: { ...config.vendas, precoVendaPadrao: "aprazo" } });
  const coffee = ana.records(ProdutoSchema).get("cafe");
  ana.records(ProdutoSchema).update("cafe", { ...coffee, precoVendaAprazo: 11.99 });
  const [line] = (await sale(1, "rita")).produtos!;
  const { maisVendidos } = await shop.call<{ maisVendidos: { produtoId: string; valorUnitario: number }[] }>(
    ana,
    "GET",
    "/pedidos/quick-produtos",
  );
  const card = maisVendidos.find(({ produtoId }) => produtoId === "cafe")!;
  ana.records(ProdutoSchema).update("cafe", coffee);
  configs.update("loja", config);
  // The line of a new sale and the card both have to follow the table set as default. A 10 on
  // either side would mean that the counter charges something other than it shows.
  expect([line.valorUnitario, card.valorUnitario]).toEqual([11.99, 11.99]);
});
