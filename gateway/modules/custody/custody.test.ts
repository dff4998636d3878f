/*
 * Runs lent (comodato) and rented (locacao) goods through the API of one test company, and
 * compares the custody records with stock totals, serial states, order totals and notifications.
 * One shop is built before the tests and shared by them, so records, ids and stock from one test
 * are still there in the next. That is why the tests use products of their own or compare with a
 * total taken at the start. Changes mostly go through post, as the admin ana, while results are
 * mostly read straight from the records. Two tests move the clock and have to put it back for
 * those that follow.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  CustodiaSchema,
  type CreateCustodiaFromContratoResponseJson,
  type CustodiaJson,
  type ImprimirCustodiaResponseJson,
} from "#schema/custodia/custodia_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../core/context.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { inboxOf } from "../../core/notifications.ts";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { offPrices } from "../orders/offPrices.ts";
import { changeOrder } from "../orders/shared/orders.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { titles } from "../titles/shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana.records(ServicoSchema).create({ nome: "Café", valorUnitario: 100 }, "cafe");
  ana
    .records(ProdutoSchema)
    .create({ nome: "Máquina de café", un: "UN", valorUnitario: 1800, situacao: "ATIVO" }, "maquina");
  // The company is in MG and the customer below in PR, so what he sends back crosses a state
  // border. The CFOP expected for the return note further down depends on that.
  shop.store.transaction(() => ana.orgs.update("loja", { ...ana.orgs.get("loja"), endUf: "MG" }));
  // Two tests read this address back: the city from a contract that names the customer by id and
  // name, and the state from a custody made by hand.
  const address = [{ address: "Rua XV", number: "1", city: "Curitiba", cityCode: "4106902", state: "PR" }];
  ana.records(PersonSchema).create({ name: "Café da Esquina", address }, "cafe");
});
afterAll(() => shop.close());

/**
 * The type argument is the caller's word for the shape of the answer; nothing checks it at run
 * time.
 */
const post = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);

it("follows each lent piece through all cycles; a lost one is charged once, a returned one is back in stock", async () => {
  const stock = () => Number(ana.records(ProdutoSchema).get("maquina").quantidadeEstoqueTotal ?? 0);
  // The machine is shared with other tests, so the checks below look at the difference from here
  // and not at the total itself.
  const before = stock();
  const { pedido: march } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "cafe", nome: "Café da Esquina" },
      servicos: [{ servicoId: "cafe", quantidade: 1 }],
      produtos: [{ produtoId: "maquina", quantidade: 2, comodato: true }],
      contract: {},
    },
  });
  // Named by id alone, the customer comes with his address.
  expect(march.pessoa).toMatchObject({ nome: "Café da Esquina", endCidade: "Curitiba" });
  // Lists every custody of the company, not just those of this contract. The counts below hold
  // because no test before this one has lent anything. Sorting by number keeps one and two the
  // same pieces on each call.
  const all = () => ana.records(CustodiaSchema).list({ orderBy: [{ fieldName: "numero" }] });
  // One line with quantity 2 becomes two records of one piece each. The line names no price, and
  // the replacement value is the 1800 of the product.
  expect([all().length, stock() - before, all()[0]!.valorReposicao]).toEqual([2, -2, 1800]);
  const [one, two] = all() as [CustodiaJson, CustodiaJson];
  // Notes can be changed by hand, and what was lent to whom can't.
  const typed = { ...one, obs: "Na copa", quantidade: 0.1, clienteId: "amigo", serialId: "outra" };
  // The same change is sent without a mask and then with one that names the locked fields
  // outright. Both times the note is taken, and quantity, customer and serial stay as they were.
  for (const updateMask of [undefined, { paths: ["obs", "quantidade", "cliente_id", "serial_id"] }]) {
    const { custodia } = await shop.call<{ custodia: CustodiaJson }>(ana, "PUT", `/custodias/${one.id}`, {
      custodia: typed,
      updateMask,
    });
    const { quantidade, clienteId, serialId } = custodia;
    expect([custodia.obs, quantidade, clienteId, serialId]).toEqual([typed.obs, one.quantidade, "cafe", one.serialId]);
  }

  // Asks for a charge each time it is called, so a second call would show up as a second title.
  const lose = () =>
    post<{ custodia: CustodiaJson }>(`/custodias/${one.id}/perdido`, {
      motivo: "Sumiu na mudança",
      gerarContasReceber: true,
      valorCobradoReposicao: 1800,
    });
  const { custodia: lost } = await lose();
  // Reporting the same loss again has to answer with the title that is there already. The list
  // below confirms it from the other side: one title of 1800, not two.
  expect((await lose()).custodia.contasReceberId).toBe(lost.contasReceberId);
  expect(
    titles(ana)
      .list({ match: { origem: "CUSTODIA" } })
      .map(({ valor, pessoaNome }) => [valor, pessoaNome]),
  ).toEqual([[1800, "Café da Esquina"]]);

  // The clone is the next cycle of the contract and has an id of its own, while the pieces are
  // recorded under March. Asked for April's custodies, the call finds both of them, the lost one
  // included, and makes none.
  const { pedido: april } = await post<{ pedido: PedidoJson }>(`/pedidos/${march.id}/clone`);
  expect(
    await post<CreateCustodiaFromContratoResponseJson>("/custodias/contrato", { contratoId: april.id }),
  ).toMatchObject({ existentes: 2 });
  expect([all().length, stock() - before]).toEqual([2, -2]);

  // With its blanks this condition has four characters, without them two, and it is refused.
  // "Boa", with three, is accepted below.
  expect(await outcome(post(`/custodias/${two.id}/devolver`, { condicaoDevolucao: " ok " }))).toContain(
    "Informe a condição",
  );
  // The second return of the same piece must not add to stock again: from -2 it goes to -1 and
  // stays there. The lost machine is the one that remains missing.
  for (let tries = 0; tries < 2; tries++) await post(`/custodias/${two.id}/devolver`, { condicaoDevolucao: "Boa" });
  expect(stock() - before).toBe(-1);
  // Taking back the return lends the piece again, so it leaves stock a second time and the
  // difference is -2 once more.
  await post(`/custodias/${two.id}/reativar`, { motivo: "Voltou ao cliente" });
  expect(stock() - before).toBe(-2);
  expect((await post<ImprimirCustodiaResponseJson>("/custodias/imprimir", { ids: [two.id] })).modulo).toBe(
    "custodia_termo",
  );
});

it("a rented machine leaves stock once, however many months are charged, and is charged no more once it is back", async () => {
  ana
    .records(ProdutoSchema)
    .create({ nome: "Betoneira", un: "UN", valorUnitario: 4800, situacao: "ATIVO" }, "betoneira");
  const stock = () => Number(ana.records(ProdutoSchema).get("betoneira").quantidadeEstoqueTotal ?? 0);
  const { pedido: march } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "cafe", nome: "Café da Esquina" },
      produtos: [{ produtoId: "betoneira", quantidade: 2, valorUnitario: 450, locacao: true }],
      contract: {},
    },
  });
  // Cloned while both machines are out, so that the return below meets a next month that exists
  // already.
  const { pedido: april } = await post<{ pedido: PedidoJson }>(`/pedidos/${march.id}/clone`);
  // Each month charges 2 x 450 = 900, but the two machines left with the first one: stock is -2,
  // where a second withdrawal would make it -4.
  expect([march.valorTotal, april.valorTotal, stock()]).toEqual([900, 900, -2]);
  // Nobody has given away what it would cost to buy.
  expect(offPrices(ana, march)).toBe(0);
  const [one] = ana.records(CustodiaSchema).list({ match: { produtoId: "betoneira" } });
  await post(`/custodias/${one!.id}/devolver`, { condicaoDevolucao: "Boa" });
  // April was there already, and has not begun; March stays as it was agreed on.
  const costs = async ({ id }: PedidoJson) =>
    (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido.valorTotal;
  // One machine less makes April 1 x 450 = 450. The orders are fetched again, because march and
  // april still hold the answers from when they were created.
  expect([await costs(march), await costs(april), stock()]).toEqual([900, 450, -1]);
  const { pedido: may } = await post<{ pedido: PedidoJson }>(`/pedidos/${april.id}/clone`);
  // May is copied from the lowered April, so it has to start at 450 and not at the 900 of March.
  expect(may.valorTotal).toBe(450);
  // It was another one.
  await post(`/custodias/${one!.id}/reativar`, { motivo: "Engano" });
  // Reactivating has to reach both months that were lowered, not just the one that was there when
  // the machine came back.
  expect([await costs(april), await costs(may), stock()]).toEqual([900, 900, -2]);
});

it("a suit that is rented out at the counter is missing until it comes back, and costs the same afterwards", async () => {
  ana.records(ProdutoSchema).create({ nome: "Terno", un: "UN", valorUnitario: 250, situacao: "ATIVO" }, "terno");
  const stock = () => Number(ana.records(ProdutoSchema).get("terno").quantidadeEstoqueTotal ?? 0);
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      ...{ tipo: "ped", pessoa: { id: "cafe", nome: "Café da Esquina" } },
      produtos: [{ produtoId: "terno", quantidade: 2, locacao: true }],
    },
  });
  // Looks at active pieces alone, so the list gets shorter with each return while the records
  // themselves remain.
  const out = () =>
    ana.records(CustodiaSchema).list({ match: { produtoId: "terno", status: "CUSTODIA_STATUS_ATIVA" } });
  const [one] = out();
  expect([out().length, stock()]).toEqual([2, -2]);
  await post(`/custodias/${one!.id}/devolver`, { condicaoDevolucao: "Mancha na manga" });
  const { pedido: after } = await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${pedido.id}`);
  // Unlike a month of a contract that has yet to begin, the sale keeps its price after a return: 2
  // x 250 = 500, though one suit is back.
  expect([out().length, stock(), after.valorTotal]).toEqual([1, -1, 500]);
  // The wedding is called off.
  await post(`/pedidos/${pedido.id}/cancel`, { reason: "Desistiu" });
  // Cancelling the sale brings back the suit that was still out and doesn't count the returned one
  // twice: -1 becomes 0, not 1.
  expect([out().length, stock()]).toEqual([0, 0]);
});

it("who gives a mixer back for a larger one next month has only that one, though the paid month still names the first", async () => {
  // The keys become the product ids, which the order lines below refer to.
  for (const [id, nome] of Object.entries({ menor: "Betoneira 150 l", maior: "Betoneira 400 l" }))
    ana.records(ProdutoSchema).create({ nome, un: "UN", valorUnitario: 4800, situacao: "ATIVO" }, id);
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "swap-pix");
  const { pedido: march } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      ...{ tipo: "TIPO_CONTRACT", pessoa: { id: "cafe" }, contract: {} },
      produtos: [{ produtoId: "menor", quantidade: 2, valorUnitario: 450, locacao: true }],
    },
  });
  // March is paid before anything changes, and its line goes on naming two of the small mixers.
  // What is out must therefore follow April, not the sum of both months.
  await post(`/pedidos/${march.id}/payments`, { payments: [{ formaPagamentoId: "swap-pix", valorPago: 900 }] });
  const { pedido: april } = await post<{ pedido: PedidoJson }>(`/pedidos/${march.id}/clone`);
  // The swap is made in two steps, as somebody would at the screen: the copied line is removed
  // from April, then the larger mixer is added as a new one.
  await shop.call(ana, "DELETE", `/pedidos/${april.id}/produtos/${april.produtos![0]!.id}`);
  await post(`/pedidos/${april.id}/produtos`, {
    product: { produtoId: "maior", quantidade: 1, valorUnitario: 600, locacao: true },
  });
  const out = ana.records(CustodiaSchema).list({ match: { status: "CUSTODIA_STATUS_ATIVA" } });
  // The blank after "Betoneira" matters: an earlier test leaves two pieces out whose product is
  // called just "Betoneira", and they would otherwise be counted here.
  const names = out.flatMap(({ produtoNome = "" }) => (produtoNome.startsWith("Betoneira ") ? produtoNome : []));
  // The two small ones count as given back without anybody having called devolver for them.
  expect(names).toEqual(["Betoneira 400 l"]);
});

it("who loses what he has rented is asked for what a new one costs, and not for one more rent", async () => {
  // For something that is rented out, the unit price of 50 is the rent. The replacement value has
  // to come from the cost of 380, whereas the lent coffee machine, which has no cost, took its
  // unit price.
  const drill = { nome: "Furadeira", un: "UN", valorUnitario: 50, precoCusto: 380, situacao: "ATIVO" };
  ana.records(ProdutoSchema).create(drill, "furadeira");
  const produtos = [{ produtoId: "furadeira", quantidade: 1, locacao: true }];
  await post("/pedidos", { pedido: { tipo: "ped", pessoa: { id: "cafe" }, produtos } });
  const [custody] = ana.records(CustodiaSchema).list({ match: { produtoId: "furadeira" } });
  expect(custody!.valorReposicao).toBe(380);
});

it("what was paid ahead for a rented machine that came back before its month lowers the next one", async () => {
  ana.records(ProdutoSchema).create({ nome: "Andaime", un: "UN", valorUnitario: 900, situacao: "ATIVO" }, "andaime");
  const { pedido: march } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "cafe", nome: "Café da Esquina" },
      produtos: [{ produtoId: "andaime", quantidade: 3, valorUnitario: 100, locacao: true }],
      contract: {},
    },
  });
  const { pedido: april } = await post<{ pedido: PedidoJson }>(`/pedidos/${march.id}/clone`);
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "rent-pix");
  // Both months are paid in full, 3 x 100 = 300 each, before a piece comes back. April can no
  // longer be lowered itself, so what was paid too much has to go to the month after.
  for (const { id } of [march, april])
    await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "rent-pix", valorPago: 300 }] });
  const [one] = ana.records(CustodiaSchema).list({ match: { produtoId: "andaime" } });
  await post(`/custodias/${one!.id}/devolver`, { condicaoDevolucao: "Boa" });
  const { pedido: may } = await post<{ pedido: PedidoJson }>(`/pedidos/${april.id}/clone`);
  // Two pieces left make 200, and the 100 that April was paid for the third one comes off: 100.
  // March had begun when the piece came back, so it gives nothing.
  expect(may.valorTotal).toBe(100);
  await post(`/custodias/${one!.id}/reativar`, { motivo: "Engano" });
  // With the third piece out again there is nothing left to give back, so May, which exists by
  // now, rises to the full 3 x 100.
  expect((await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${may.id}`)).pedido.valorTotal).toBe(300);
});

it("takes back or writes off some of the pieces that share a record", async () => {
  ana.records(ProdutoSchema).create({ nome: "Galão", un: "UN", valorUnitario: 25, situacao: "ATIVO" }, "galao");
  const stock = () => Number(ana.records(ProdutoSchema).get("galao").quantidadeEstoqueTotal ?? 0);
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      ...{ tipo: "ped", pessoa: { id: "cafe", nome: "Café da Esquina" } },
      produtos: [{ produtoId: "galao", quantidade: 60, comodato: true }],
    },
  });
  // Sorted by number, so the record from the beginning comes first and the ones split off from it
  // follow in the order they were made.
  const held = () =>
    ana
      .records(CustodiaSchema)
      .list({ match: { contratoId: pedido.id }, orderBy: [{ fieldName: "numero" }] })
      .map(({ quantidade, status = "" }) => [quantidade, status.replace("CUSTODIA_STATUS_", "")]);
  // Sixty pieces share one record here, where two machines had one each. A partial return or loss
  // moves its share to a new record, and this id keeps the rest, so the same id serves for every
  // call below.
  const [{ id = "" } = {}] = ana.records(CustodiaSchema).list({ match: { contratoId: pedido.id } });
  const giveBack = (quantidade: number) =>
    outcome(post(`/custodias/${id}/devolver`, { condicaoDevolucao: "Boa", quantidade }));
  // The entries are awaited from left to right. The 61 are refused and change nothing, so the 20
  // are taken from the full 60.
  expect([await giveBack(61), await giveBack(20)]).toEqual([expect.stringContaining("O cliente tem 60"), "done"]);
  await post(`/custodias/${id}/perdido`, { motivo: "Sumiram", quantidade: 2 });
  // 60 - 20 - 2 leaves 38 with the customer. Stock gets back the 20 that were returned, -60 + 20 =
  // -40; the two lost ones stay out of it.
  expect([held(), stock()]).toEqual([
    [
      [38, "ATIVA"],
      [20, "DEVOLVIDA"],
      [2, "PERDIDA"],
    ],
    -40,
  ]);
  // A quantity of 0 means all that is left, not nothing: the remaining 38 come back and stock
  // rises from -40 to -2. Those two are the lost ones.
  expect([await giveBack(0), held()[0], stock()]).toEqual(["done", [38, "DEVOLVIDA"], -2]);
});

// The opposite of a plain sale, whose cancelling brings its pieces back: when a contract's cycle
// goes away, the machine is still at the customer's.
it.each(["cancelled", "deleted"])("leaves with the customer what he was lent when a cycle is %s", async (end) => {
  const stock = () => Number(ana.records(ProdutoSchema).get("maquina").quantidadeEstoqueTotal ?? 0);
  const before = stock();
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "cafe", nome: "Café da Esquina" },
      servicos: [{ servicoId: "cafe", quantidade: 1 }],
      produtos: [{ produtoId: "maquina", quantidade: 1, comodato: true }],
      contract: {},
    },
  });
  if (end === "cancelled") await post(`/pedidos/${pedido.id}/cancel`, { reason: "Valor errado" });
  else await shop.call(ana, "DELETE", `/pedidos/${pedido.id}`);
  expect(stock() - before).toBe(-1);
  // The custody still carries the id of the order, even when that order has been deleted, and can
  // be found by it.
  const [custody] = ana.records(CustodiaSchema).list({ match: { contratoId: pedido.id } });
  expect(custody!.status).toBe("CUSTODIA_STATUS_ATIVA");
  // A piece must remain returnable after its order is gone, or it could not get back into stock
  // this way.
  await post(`/custodias/${custody!.id}/devolver`, { condicaoDevolucao: "Boa" });
  expect(stock() - before).toBe(0);
});

it("counts each lent piece once, whatever is corrected in its contract", async () => {
  const products = ana.records(ProdutoSchema);
  for (const id of ["roteador", "modem"])
    products.create({ nome: id, un: "UN", valorUnitario: 900, situacao: "ATIVO" }, id);
  ana.records(PersonSchema).create({ name: "Rui" }, "rui");
  // Both totals in a fixed order, router first, then modem. Neither has been in stock before, so
  // they start at 0 and go below it.
  const stock = () => ["roteador", "modem"].map((id) => Number(products.get(id).quantidadeEstoqueTotal ?? 0));
  const lend = async (quantidade: number) =>
    (
      await post<{ pedido: PedidoJson }>("/pedidos", {
        pedido: {
          tipo: "TIPO_CONTRACT",
          pessoa: { id: "cafe", nome: "Café da Esquina" },
          produtos: [{ produtoId: "roteador", quantidade, comodato: true }],
          contract: {},
        },
      })
    ).pedido;
  const active = (contratoId?: string) =>
    ana.records(CustodiaSchema).list({ match: { contratoId, status: "CUSTODIA_STATUS_ATIVA" } });
  // Sends the line as it was when the contract was created, with the changes laid over it. The id
  // of the line stays the same, so this is a correction and not a new line.
  const correct = ({ id, produtos }: PedidoJson, more: object) =>
    shop.call(ana, "PUT", `/pedidos/${id}/produtos/${produtos![0]!.id}`, { product: { ...produtos![0], ...more } });

  // One of two is lost: the other one is still with the customer.
  const two = await lend(2);
  await post(`/custodias/${active(two.id)[0]!.id}/perdido`, { motivo: "Sumiu na mudança" });
  await correct(two, { quantidade: 1 });
  // The line now says 1, which is the piece that is left. Nothing moves in stock: the lost one
  // isn't put back, and the other one isn't taken for surplus and returned.
  expect([active(two.id).length, stock()]).toEqual([1, [-2, 0]]);
  await post(`/custodias/${active(two.id)[0]!.id}/devolver`, { condicaoDevolucao: "Boa" });
  // Of the two routers one is back and one is lost, so -1 is where the router stays for good. The
  // later checks start from there.
  expect(stock()).toEqual([-1, 0]);

  // The lent product is corrected.
  const wrong = await lend(1);
  await correct(wrong, { produtoId: "modem", nome: "modem" });
  // Lending another router made it -2. With the correction that router comes back, -1, and a modem
  // leaves in its place, also -1.
  expect([active(wrong.id).map(({ produtoId }) => produtoId), stock()]).toEqual([["modem"], [-1, -1]]);
  // What was taken out is in stock: it is lent again by its contract alone.
  const gone = ana.records(CustodiaSchema).first({ match: { contratoId: wrong.id, produtoId: "roteador" } })!;
  expect(await outcome(post(`/custodias/${gone.id}/reativar`, { motivo: "Engano" }))).toContain("Inclua-o lá de novo");

  // The customer is corrected.
  const pessoa = { id: "rui", nome: "Rui" };
  // The mask limits the change to the customer, so the lines are left alone. The active custody
  // has to take over the new name, or the piece would still be recorded with the café.
  await shop.call(ana, "PUT", `/pedidos/${wrong.id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } });
  expect(active(wrong.id).map(({ clienteNome }) => clienteNome)).toEqual(["Rui"]);
  await post(`/custodias/${active(wrong.id)[0]!.id}/devolver`, { condicaoDevolucao: "Boa" });
  // The modem is back at 0, so correcting the customer has not withdrawn it a second time.
  expect(stock()).toEqual([-1, 0]);
});

it("follows what is corrected in the contract, and leaves no unit in two places", async () => {
  const product = { un: "UN", valorUnitario: 900, situacao: "ATIVO", hasSerialControl: true };
  ana.records(ProdutoSchema).create({ ...product, nome: "Moedor" }, "moedor");
  const serialNumbers = ["MC-1", "MC-2", "MC-3", "MC-4"];
  // The units must be in stock before the contract is made, because serialOf looks up their ids by
  // number.
  moveStock(ana, { origem: "MANUAL", origemId: "moedores" }, [
    { lineId: "1", produtoId: "moedor", quantidade: 4, serial: { serialNumbers } },
  ]);
  const unit = (serialNumber: string) => ana.records(SerialSchema).first({ match: { serialNumber } })!;
  const serialOf = (...numbers: string[]) => ({ ids: numbers.map((one) => unit(one).id!), serialNumbers: numbers });
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "cafe", nome: "Café da Esquina" },
      produtos: [{ produtoId: "moedor", quantidade: 3, comodato: true, serial: serialOf("MC-1", "MC-2", "MC-3") }],
      contract: {},
    },
  });
  const out = () =>
    ana
      .records(CustodiaSchema)
      .list({ match: { contratoId: pedido.id, status: "CUSTODIA_STATUS_ATIVA" } })
      .map(({ serialNumber }) => serialNumber)
      .toSorted();
  // Changes the order directly instead of through the API, with quantity and serials in one step,
  // so that the two always agree.
  const correct = (quantidade: number, ...numbers: string[]) =>
    changeOrder(ana, pedido.id!, (order) => ({
      ...order,
      produtos: order.produtos!.map((line) => ({ ...line, quantidade, serial: serialOf(...numbers) })),
    }));
  const states = () => serialNumbers.map((one) => unit(one).status?.replace("SERIAL_STATUS_", ""));
  // The quantity stays 3 and just one number differs. MC-3 has to be released and MC-4 lent, while
  // the first two are left as they are.
  correct(3, "MC-1", "MC-2", "MC-4");
  expect([out(), states()]).toEqual([
    ["MC-1", "MC-2", "MC-4"],
    ["LOANED", "LOANED", "AVAILABLE", "LOANED"],
  ]);
  // From three to one: which pieces come back is decided by the numbers that remain on the line,
  // not by their order, since MC-4 was the last one in.
  correct(1, "MC-4");
  expect([out(), states()]).toEqual([["MC-4"], ["AVAILABLE", "AVAILABLE", "AVAILABLE", "LOANED"]]);
  // MC-1 goes out again after it was released. It must show up once among the active pieces, not a
  // second time through its earlier record.
  correct(2, "MC-4", "MC-1");
  expect([out(), states()]).toEqual([
    ["MC-1", "MC-4"],
    ["LOANED", "AVAILABLE", "AVAILABLE", "LOANED"],
  ]);
  // A piece that hangs on a contract can't be deleted while it is out.
  const [custody] = ana.records(CustodiaSchema).list({ match: { contratoId: pedido.id, serialNumber: "MC-4" } });
  expect(await outcome(shop.call(ana, "DELETE", `/custodias/${custody!.id}`))).toContain("está com o cliente");
});

it("made by hand, it can be lost, comes back, and has a note for each of them", async () => {
  const { custodia } = await post<{ custodia: CustodiaJson }>("/custodias", {
    custodia: {
      produtoId: "maquina",
      produtoNome: "Máquina de café",
      clienteId: "cafe",
      clienteNome: "Café da Esquina",
    },
  });
  // The request names neither status nor address: the custody starts as active, and the state
  // comes from the record of the customer.
  expect(custodia).toMatchObject({ status: "CUSTODIA_STATUS_ATIVA", clienteEndUf: "PR" });
  expect(custodia.numero).toBeGreaterThan(0);
  const { id = "" } = custodia;
  const at = (path: string, body = {}) => post<{ custodia: CustodiaJson }>(`/custodias/${id}/${path}`, body);
  // The printed data is a JSON string whose termo is a list. A single id is asked for, so the
  // first entry is the one wanted.
  const term = async () =>
    JSON.parse((await post<ImprimirCustodiaResponseJson>("/custodias/imprimir", { ids: [id] })).data!).termo[0];
  // Without a contract behind it, the text must not refer to one.
  expect((await term()).texto).not.toContain("contrato nº");
  await at("devolver", { condicaoDevolucao: "Boa" });
  // Keeps the id of the return note, because the note for the loss is later written to the same
  // field and has to be told apart from it.
  const { nfRetornoId: back } = (await at("nf-retorno", { apenasGerar: true })).custodia;
  // Nothing was sold: no ICMS, IBS or CBS.
  const [item] = ana.records(NfeSchema).get(back!).produtos!;
  const { icms, ibsCbs } = item!.impostos!;
  // A CFOP that begins with 2 is for goods that come in from another state, here from PR to MG;
  // within the state it would begin with 1.
  expect([item!.cfop, icms!.cst, icms!.valor, ibsCbs!.cbs?.valor]).toEqual(["2909", "41", undefined, undefined]);
  const pieces = ana.records(CustodiaSchema);
  // Puts notes from the first round on the record by hand. After reactivating, the piece goes out
  // anew, and the old shipping note must not pass for the new one.
  pieces.update(id, { ...pieces.get(id), nfRemessaId: "remessa", nfRetornoChave: "3127" });
  expect((await at("reativar", { motivo: "Voltou" })).custodia.nfRemessaId).toBeFalsy();
  await at("perdido", { motivo: "Furtada", gerarContasReceber: true, valorCobradoReposicao: 900 });
  // The field still held the return note from the first round. The same id here would mean that no
  // note was made for the loss.
  expect((await at("nf-perda", { apenasGerar: true })).custodia.nfRetornoId).not.toBe(back);
  const { titulo, texto } = await term();
  // Formatted amounts can hold a non-breaking space, and the text has line breaks that a dot in
  // the pattern doesn't match. Turning all white space into plain blanks takes care of both.
  expect([titulo, texto.replace(/\s/g, " ")]).toEqual([
    "Termo de perda de equipamento",
    expect.stringMatching(/não voltaram à empresa. Motivo: Furtada. .* R\$ 900,00/),
  ]);
});

it("carries into the next cycle what the customer has by now", async () => {
  ana
    .records(ProdutoSchema)
    .create(
      { nome: "Purificador", un: "UN", valorUnitario: 900, situacao: "ATIVO", hasSerialControl: true },
      "purificador",
    );
  // Three of the four go out with the contract; PF-104 stays behind as the replacement.
  const serialNumbers = ["PF-101", "PF-102", "PF-103", "PF-104"];
  moveStock(ana, { origem: "MANUAL", origemId: "compra" }, [
    { lineId: "1", produtoId: "purificador", quantidade: 4, serial: { serialNumbers } },
  ]);
  const unit = (serialNumber: string) => ana.records(SerialSchema).first({ match: { serialNumber } })!.id!;
  const { pedido: march } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "cafe", nome: "Café da Esquina" },
      servicos: [{ servicoId: "cafe", quantidade: 1 }],
      produtos: [
        {
          produtoId: "purificador",
          quantidade: 3,
          comodato: true,
          serial: { ids: serialNumbers.slice(0, 3).map(unit), serialNumbers: serialNumbers.slice(0, 3) },
        },
      ],
      contract: {},
    },
  });
  const pieces = () => ana.records(CustodiaSchema).list({ match: { contratoId: march.id } });
  const of = (serialNumber: string) => pieces().find((piece) => piece.serialNumber === serialNumber)!.id;
  const first = pieces().find(({ serialNumber }) => serialNumber === "PF-101")!;
  // Gives the first unit a shipping note, so that the check below can tell whether the replacement
  // wrongly takes it over.
  ana.records(CustodiaSchema).update(first.id!, { ...first, nfRemessaId: "remessa" });
  // The replacement gets a record of its own and the one for PF-101 remains, which is why four
  // pieces are counted further down.
  await post(`/custodias/${first.id}/substituir`, { serialId: unit("PF-104"), motivo: "Vazava" });
  expect(pieces().find(({ serialNumber }) => serialNumber === "PF-104")!.nfRemessaId).toBeFalsy();
  await post(`/custodias/${of("PF-102")}/perdido`, { motivo: "Sumiu" });
  const { pedido: april } = await post<{ pedido: PedidoJson }>(`/pedidos/${march.id}/clone`);
  const carried = ({ produtos = [] }: PedidoJson) =>
    produtos.map(({ quantidade, serial }) => [quantidade, serial?.serialNumbers?.toSorted()]);
  // Three were lent, one was swapped and one lost, so April carries two, with the numbers they
  // have now. The clone adds no custody: there are still the four of March.
  expect([carried(april), pieces().length]).toEqual([[[2, ["PF-103", "PF-104"]]], 4]);
  // Asked with the id of April, although the records name March: the check has to look through all
  // cycles of the contract.
  const inUse = await post("/custodias/contrato-em-uso", { contratoId: april.id });
  expect(inUse).toMatchObject({ temAtivoEmUso: true, serialNumbers: expect.arrayContaining(["PF-103", "PF-104"]) });
  for (const number of ["PF-103", "PF-104"])
    await post(`/custodias/${of(number)}/devolver`, { condicaoDevolucao: "Boa" });
  // With nothing left at the customer's, the next cycle has no product line at all, rather than
  // one with quantity 0.
  expect(carried((await post<{ pedido: PedidoJson }>(`/pedidos/${april.id}/clone`)).pedido)).toEqual([]);
});

it("keeps a broken unit that was replaced from the next customer, and out of stock", async () => {
  const { id: produtoId = "" } = ana
    .records(ProdutoSchema)
    .create({ nome: "Moedor", un: "UN", valorUnitario: 900, situacao: "ATIVO", hasSerialControl: true });
  const serialNumbers = ["MO-1", "MO-2", "MO-3"];
  moveStock(ana, { origem: "MANUAL", origemId: produtoId }, [
    { lineId: "1", produtoId, quantidade: 3, serial: { serialNumbers } },
  ]);
  const unit = (serialNumber: string) => ana.records(SerialSchema).first({ match: { serialNumber } })!;
  // The total comes first and then the state of each unit, so index 2 is MO-2. A unit without a
  // status counts as available.
  const stock = () => [
    ana.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal,
    ...serialNumbers.map((number) => unit(number).status?.replace("SERIAL_STATUS_", "") ?? "AVAILABLE"),
  ];
  const serial = { ids: [unit("MO-1").id!], serialNumbers: ["MO-1"] };
  const pedido = {
    tipo: "TIPO_CONTRACT",
    pessoa: { id: "cafe", nome: "Café da Esquina" },
    servicos: [{ servicoId: "cafe", quantidade: 1 }],
    produtos: [{ produtoId, quantidade: 1, comodato: true, serial }],
    contract: {},
  };
  const { pedido: contract } = await post<{ pedido: PedidoJson }>("/pedidos", { pedido });
  // Looked up afresh each time, because a replacement ends one record and starts another with a
  // different id.
  const held = () =>
    ana.records(CustodiaSchema).first({ match: { contratoId: contract.id, status: "CUSTODIA_STATUS_ATIVA" } })!;
  const replace = (number: string, danificado: boolean) =>
    post(`/custodias/${held().id}/substituir`, { serialId: unit(number).id, motivo: "Troca", danificado });
  expect(stock()).toEqual([2, "LOANED", "AVAILABLE", "AVAILABLE"]);
  // The broken MO-1 does not go back into stock, and MO-2 leaves it: the total falls from 2 to 1.
  await replace("MO-2", true);
  expect(stock()).toEqual([1, "DAMAGED", "LOANED", "AVAILABLE"]);
  // The same call without damage is an even swap: MO-2 comes in, MO-3 goes out, and the total
  // stays at 1.
  await replace("MO-3", false);
  expect(stock()).toEqual([1, "DAMAGED", "AVAILABLE", "LOANED"]);
  await post(`/custodias/${held().id}/devolver`, { condicaoDevolucao: "Boa" });
  // Two of three are in stock. MO-1 is still damaged and not counted, though the piece that stood
  // in for it has come back.
  expect(stock()).toEqual([2, "DAMAGED", "AVAILABLE", "AVAILABLE"]);

  // Lent without a contract, it is for nobody else either.
  const lend = (clienteNome: string) =>
    post<{ custodia: CustodiaJson }>("/custodias", {
      custodia: { produtoId, produtoNome: "Moedor", serialNumber: "MO-2 ", clienteNome },
    });
  // The number is sent with a blank at its end, and still has to find the unit MO-2 and mark it as
  // lent.
  const { custodia } = await lend("Bar do Zé");
  expect(stock()[2]).toBe("LOANED");
  await expect(lend("Outro")).rejects.toThrow("A série MO-2 já está com Bar do Zé");
  // Unlike MC-4, which hangs on a contract, a custody made by hand can be deleted while it is out,
  // and that frees its unit.
  await shop.call(ana, "DELETE", `/custodias/${custodia.id}`);
  expect(stock()[2]).toBe("AVAILABLE");
});

it.each(["renewed", "merged"])(
  "comes back into stock when it was lent in a later cycle, or its contract was %s",
  async (how) => {
    const { id = "" } = ana
      .records(ProdutoSchema)
      .create({ nome: "Roteador", un: "UN", valorUnitario: 900, situacao: "ATIVO" });
    moveStock(ana, { origem: "MANUAL", origemId: id }, [{ lineId: "1", produtoId: id, quantidade: 5 }]);
    const free = () => ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal;
    // The first cycle has just the service. The product is added to the second one, so the custody
    // hangs on an order that isn't the start of its contract.
    const contract = async () => {
      const servicos = [{ servicoId: "cafe", quantidade: 1 }];
      const pedido = { tipo: "TIPO_CONTRACT", pessoa: { id: "cafe", nome: "Café da Esquina" }, servicos, contract: {} };
      const first = (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido;
      const next = (await post<{ pedido: PedidoJson }>(`/pedidos/${first.id}/clone`)).pedido;
      await post(`/pedidos/${next.id}/produtos`, { product: { produtoId: id, quantidade: 1, comodato: true } });
      return next.id!;
    };
    // Awaited one after the other, so the second contract is made once the first one is complete.
    const ids = [await contract(), await contract()];
    if (how === "merged") {
      const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos/mescla", { tipo: "TIPO_CONTRACT", ids });
      // After the merge the pieces have to be found through the merged contract, whose id is
      // neither of the two they were lent under.
      expect(await post("/custodias/contrato-em-uso", { contratoId: pedido.id })).toMatchObject({
        temAtivoEmUso: true,
      });
    }
    // 5 - 2 = 3 in both cases: merging must not take the two pieces out of stock again.
    expect(free()).toBe(3);
    for (const custody of ana.records(CustodiaSchema).list({ match: { produtoId: id } }))
      await post(`/custodias/${custody.id}/devolver`, { condicaoDevolucao: "Boa" });
    // Each piece comes back once, whichever contract it is found under by now.
    expect(free()).toBe(5);
  },
);

it("stays with the sales of a merge that is undone, and what came back is not lent again", async () => {
  ana.records(ProdutoSchema).create({ nome: "Barril", un: "UN", valorUnitario: 25, situacao: "ATIVO" }, "barril");
  const lend = async () => {
    const produtos = [{ produtoId: "barril", quantidade: 2, comodato: true }];
    const pedido = { tipo: "ped", pessoa: { id: "cafe", nome: "Café da Esquina" }, produtos };
    return (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido.id!;
  };
  const ids = [await lend(), await lend()];
  // The states of the pieces under each of the two sales, then the stock total at index 2.
  // Comparing the whole list shows whether a piece has moved to another sale, changed its state or
  // been counted twice.
  const now = () => [
    ...ids.map((contratoId) =>
      ana
        .records(CustodiaSchema)
        .list({ match: { contratoId }, orderBy: [{ fieldName: "numero" }] })
        .map(({ status }) => status),
    ),
    ana.records(ProdutoSchema).get("barril").quantidadeEstoqueTotal,
  ];
  const { id } = ana.records(CustodiaSchema).first({ match: { contratoId: ids[0] } })!;
  await post(`/custodias/${id}/devolver`, { condicaoDevolucao: "Boa" });
  const before = now();
  // Four were lent and one came back: -4 + 1 = -3.
  expect(before[2]).toBe(-3);
  const merge = async () => (await post<{ pedido: PedidoJson }>("/pedidos/mescla", { tipo: "ped", ids })).pedido.id;
  await post(`/pedidos/${await merge()}/cancel`, { reason: "Engano" });
  // Undoing the merge gives the sales their pieces back as they were. The three that are out
  // aren't returned with it, and the one that came back isn't lent again.
  expect(now()).toEqual(before);
  // A second merge of the same two sales, which is possible because the first one was undone, ends
  // by deletion and must leave the same picture.
  await shop.call(ana, "DELETE", `/pedidos/${await merge()}`);
  expect(now()).toEqual(before);
});

it("a copied sale lends what came back, and not again what the customer still has", async () => {
  ana.records(ProdutoSchema).create({ nome: "Água 20 L", un: "UN", valorUnitario: 12, situacao: "ATIVO" }, "agua20");
  ana.records(ProdutoSchema).create({ nome: "Galão", un: "UN", valorUnitario: 25, situacao: "ATIVO" }, "vasilhame");
  const lent = { produtoId: "vasilhame", quantidade: 3, comodato: true };
  const order = async (...produtos: object[]) => {
    const pedido = { tipo: "ped", pessoa: { id: "cafe", nome: "Café da Esquina" }, produtos };
    return (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido.id!;
  };
  const copied = async (id: string) =>
    (await post<{ pedido: PedidoJson }>(`/pedidos/${id}/clone`)).pedido.produtos!.map(({ produtoId, quantidade }) => [
      produtoId,
      quantidade,
    ]);
  const sale = await order({ produtoId: "agua20", quantidade: 3 }, lent);
  // All three jugs are still at the customer's, so the copy has the water alone.
  expect(await copied(sale)).toEqual([["agua20", 3]]);
  const { id } = ana.records(CustodiaSchema).first({ match: { contratoId: sale } })!;
  await post(`/custodias/${id}/devolver`, { condicaoDevolucao: "Boa" });
  // One jug came back, so one is lent anew; with the two he still has, that makes three again.
  expect(await copied(sale)).toEqual([
    ["agua20", 3],
    ["vasilhame", 1],
  ]);
  // A sale of nothing but lent goods is copied with its full quantity, though all three are still
  // out. Leaving them out would give a copy without lines.
  expect(await copied(await order(lent))).toEqual([["vasilhame", 3]]);
});

it("boxes that are lent together come back together, and those that are missing are charged in one sum", async () => {
  ana.records(ProdutoSchema).create({ nome: "Caixa", un: "UN", valorUnitario: 8, situacao: "ATIVO" }, "caixa");
  const lent = { produtoId: "caixa", quantidade: 30, comodato: true };
  const pedido = { tipo: "ped", pessoa: { id: "cafe", nome: "Café da Esquina" }, produtos: [lent] };
  const { id: sale, produtos } = (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido;
  // The prefix CUSTODIA_STATUS_ has 16 characters, so the slice leaves the bare state.
  const held = () =>
    ana
      .records(CustodiaSchema)
      .list({ match: { contratoId: sale } })
      .map(({ quantidade, status }) => [quantidade, status?.slice(16)]);
  expect(held()).toEqual([[30, "ATIVA"]]);
  // Fewer than share a record make no further ones.
  const [line] = produtos!;
  await shop.call(ana, "PUT", `/pedidos/${sale}/produtos/${line!.id}`, { product: { ...line, quantidade: 9 } });
  expect(held()).toEqual([[9, "ATIVA"]]);
  const { id } = ana.records(CustodiaSchema).first({ match: { contratoId: sale } })!;
  await post(`/custodias/${id}/devolver`, { condicaoDevolucao: "Boa", quantidade: 7 });
  const charge = { motivo: "Não voltaram", gerarContasReceber: true, valorCobradoReposicao: 16 };
  // No quantity is given, so the write-off takes what is left on the record: 9 - 7 = 2 boxes, for
  // which 2 x 8 = 16 is charged.
  await post(`/custodias/${id}/perdido`, charge);
  expect(held().toSorted()).toEqual([
    [2, "PERDIDA"],
    [7, "DEVOLVIDA"],
  ]);
});

it("what is still lent a week after its contract has ended stands in the word of the week once", async () => {
  const machines = { produtoId: "maquina", quantidade: 2, comodato: true };
  const lend = async (
    nome: string,
    lines: PedidoJson = { servicos: [{ servicoId: "cafe" }], produtos: [machines] },
  ) => {
    const pessoa = { id: ana.records(PersonSchema).create({ name: nome }).id, nome };
    const pedido = { tipo: "TIPO_CONTRACT", pessoa, ...lines, contract: {} };
    return (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido;
  };
  const start = Date.now();
  // Only Date is faked. Real timers keep running, so calls that wait for them still finish.
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  // Called before this test lends anything, so this word can tell of nothing but what earlier
  // tests have left behind.
  await tellWeek(ana);
  // Both contracts are made, but only the first is kept by name. It is the one that gets
  // cancelled; the other one goes on.
  const [ended] = [await lend("Padaria Sol"), await lend("Bar da Lua")];
  // What somebody without the right to lend adds to a contract that brings next to nothing is told at once, whoever has written it.
  const permissions = { "vendas.contrato.consulta": {}, "vendas.contrato.altera": {} };
  const { id: groupId = "" } = ana.records(UserGroupSchema).create({ name: "Contratos", permissions });
  const orgs = { loja: { orgId: "loja", groupId, status: "USER_STATUS_ACTIVE" as const } };
  const davi = { name: "Davi", email: "davi@x.example", username: "davi", defaultOrgId: "loja", orgs };
  shop.system.users.create(davi, "davi");
  // The empty object replaces the default lines, so this contract brings in nothing until Davi
  // adds the two machines.
  const { id: friends } = await lend("Amigo do Davi", {});
  await shop.call(shop.as("davi"), "POST", `/pedidos/${friends}/produtos`, { product: machines });
  // Nor does he write off for nothing what somebody may have paid.
  const groups = ana.records(UserGroupSchema);
  // The group now gets the right to change custodies as well, which the write-off below needs. The
  // spread keeps its other fields.
  groups.update(groupId, { ...groups.get(groupId), permissions: { ...permissions, "estoque.custodia.altera": {} } });
  const [lent] = ana.records(CustodiaSchema).list({ match: { clienteNome: "Bar da Lua" } });
  await shop.call(shop.as("davi"), "POST", `/custodias/${lent!.id}/perdido`, { motivo: "Sumiu" });
  // One machine written off without a charge, worth its 1800. The pattern takes any white space
  // after R$, as the formatted amount can have a non-breaking one.
  expect(inboxOf(ana, "loja.admin").map(({ title }) => title)).toContainEqual(
    expect.stringMatching(/^Davi: R\$\s1\.800,00 em devoluções/),
  );
  const status = { status: "CONTRACT_STATUS_CANCELED", reason: "Mudou-se" };
  await post(`/pedidos/${ended.id}/contract-status`, status);
  // Each step is longer than a week, so a word is due every time. The piece qualifies from the
  // first one on and must not come up again in the other two.
  for (const day of [8, 16, 24]) {
    vi.setSystemTime(start + day * 86_400_000);
    await tellWeek(ana);
  }
  // Without this the tests that follow would run with a frozen date.
  vi.useRealTimers();
  const told = inboxOf(ana, "loja.admin").flatMap(({ body }) => (body?.includes("Padaria Sol") ? body : []));
  expect(told).toEqual([expect.stringMatching(/por isso, R\$\s7\.200,00: .*Amigo do Davi \(por Davi\)/)]);
});

it("what was rented out or lent with a sale and never came back stands in the word of the week once", async () => {
  // Far beyond the 24 days that the test before has gone through, so its words don't get mixed up
  // with the ones here.
  const start = Date.now() + 200 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(ana);
  ana.records(ProdutoSchema).create({ nome: "Serra", un: "UN", valorUnitario: 70, situacao: "ATIVO" }, "serra");
  const inDays = (days: number) => new Date(start + days * 86_400_000).toISOString();
  // One reminder is due for each kind, and three cases get none: the customer who brought it back,
  // the one who came again, and the one whose delivery lies ahead.
  for (const [nome, isBack, kind, previsaoEntrega] of [
    ["Sumido", false, "locacao", undefined],
    ["Pontual", true, "locacao", undefined],
    ["Vizinho", false, "comodato", undefined],
    ["Freguês", false, "comodato", undefined],
    // Her party is yet to come.
    ["Noiva", false, "comodato", inDays(40)],
  ] as const) {
    const { id } = ana.records(PersonSchema).create({ name: nome });
    const produtos = [{ produtoId: "serra", quantidade: 1, [kind]: true }];
    const pedido = { tipo: "ped", pessoa: { id, nome }, produtos, previsaoEntrega };
    await post("/pedidos", { pedido });
    // He buys the same product two days later, without borrowing it, which shows that he still
    // comes to the shop. The clock then goes back, so that the other rows start at the same
    // moment.
    if (nome === "Freguês") {
      vi.setSystemTime(start + 2 * 86_400_000);
      await post("/pedidos", { pedido: { ...pedido, produtos: [{ produtoId: "serra", quantidade: 1 }] } });
      vi.setSystemTime(start);
    }
    const [custody] = ana.records(CustodiaSchema).list({ match: { clienteNome: nome } });
    if (isBack) await post(`/custodias/${custody!.id}/devolver`, { condicaoDevolucao: "Boa" });
  }
  // Eight weekly words. The first one past 30 days is that of day 35, and those up to day 56 must
  // not repeat it. The delivery on day 40 isn't 30 days old by then.
  for (let day = 7; day <= 56; day += 7) {
    vi.setSystemTime(start + day * 86_400_000);
    await tellWeek(ana);
  }
  vi.useRealTimers();
  // With the g and m flags, match gives back whole lines of the message, and null where there is
  // none.
  const told = inboxOf(ana, "loja.admin").flatMap(
    ({ body = "" }) => body.match(/^(Alug|Emprest)ado há .*Serra.*$/gm) ?? [],
  );
  expect(told.toSorted()).toEqual([
    expect.stringMatching(/^Alugado há mais de 30 dias e não devolvido: Serra com Sumido \(\d\d\/\d\d\)$/),
    expect.stringMatching(/^Emprestado há mais de 30 dias e não devolvido: Serra com Vizinho \(\d\d\/\d\d\)$/),
  ]);
});

it("a rental that is copied to go on lends the pieces once, and those that the customer had given back aren't among them", async () => {
  const pix = { id: "pix-aluguel", nome: "Pix", tipoPagamento: "PIX", avista: true };
  ana.records(PaymentMethodSchema).create(pix, pix.id);
  ana.records(ProdutoSchema).create({ nome: "Escora", un: "UN", valorUnitario: 20, situacao: "ATIVO" }, "escora");
  const stock = () => Number(ana.records(ProdutoSchema).get("escora").quantidadeEstoqueTotal ?? 0);
  // Pays exactly what the order costs by its own answer, so the copy has to arrive with the right
  // total for its payment to fit.
  const sell = async ({ id, valorTotal }: PedidoJson) => {
    const payments = [{ formaPagamentoId: pix.id, valorPago: valorTotal }];
    return post(`/pedidos/${id}/payments`, { payments });
  };
  const held = () =>
    ana.records(CustodiaSchema).list({ match: { produtoId: "escora", status: "CUSTODIA_STATUS_ATIVA" } });
  const produtos = [{ produtoId: "escora", quantidade: 5, locacao: true }];
  const pessoa = { id: "cafe", nome: "Café da Esquina" };
  const { pedido: june } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos },
  });
  await sell(june);
  const [first, second] = held();
  for (const { id } of [first!, second!]) await post(`/custodias/${id}/devolver`, { condicaoDevolucao: "Boa" });
  // Five went out and two came back, which leaves three with the customer.
  expect([stock(), held().length]).toEqual([-3, 3]);

  const { pedido: july } = await post<{ pedido: PedidoJson }>(`/pedidos/${june.id}/clone`);
  await sell(july);
  // The copy charges 3 x 20 = 60 for the pieces he still has. Paying it moves nothing: they are
  // the same three, not three more.
  expect([july.valorTotal, stock(), held().length]).toEqual([60, -3, 3]);

  // The copy may be for somebody else: then the pieces stay with whom they are.
  const { pedido: other } = await post<{ pedido: PedidoJson }>(`/pedidos/${july.id}/clone`);
  const { id = "" } = ana.records(PersonSchema).create({ name: "Vizinho da obra" });
  const { pedido: changed } = await shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${other.id}`, {
    pedido: { pessoa: { id, nome: "Vizinho da obra" } },
  });
  // For another customer the copy can't stand for the pieces that are out. Three further ones
  // leave stock, from -3 to -6, and six are held in all.
  await sell(changed);
  expect([stock(), held().length]).toEqual([-6, 6]);
});

it("a drill with a number of its own that is rented for longer is the same one, and comes back once", async () => {
  const { id: produtoId = "" } = ana
    .records(ProdutoSchema)
    .create({ nome: "Martelete", un: "UN", valorUnitario: 50, situacao: "ATIVO", hasSerialControl: true });
  moveStock(ana, { origem: "MANUAL", origemId: produtoId }, [
    { lineId: "1", produtoId, quantidade: 2, serial: { serialNumbers: ["MT-1", "MT-2"] } },
  ]);
  const serials = ana.records(SerialSchema);
  const serial = { ids: [serials.first({ match: { serialNumber: "MT-1" } })!.id!], serialNumbers: ["MT-1"] };
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix-martelete");
  const sell = async ({ pedido: { id, valorTotal } }: { pedido: PedidoJson }) => {
    await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "pix-martelete", valorPago: valorTotal }] });
    return id;
  };
  const produtos = [{ produtoId, quantidade: 1, locacao: true, serial }];
  let id = await sell(await post("/pedidos", { pedido: { tipo: "ped", pessoa: { id: "cafe" }, produtos } }));
  // Each round copies the order made last, so there are three paid rentals in a row for one and
  // the same unit.
  for (let week = 0; week < 2; week++) id = await sell(await post(`/pedidos/${id}/clone`));
  const held = () => ana.records(CustodiaSchema).list({ match: { produtoId, status: "CUSTODIA_STATUS_ATIVA" } });
  const now = () => [
    held().map(({ serialNumber }) => serialNumber),
    ana.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal,
    serials.get(serial.ids[0]!).status,
  ];
  // One of the two units is out. Three rentals that each lent it anew would have left more than
  // one record or a lower total.
  expect(now()).toEqual([["MT-1"], 1, "SERIAL_STATUS_LOANED"]);
  await post(`/custodias/${held()[0]!.id}/devolver`, { condicaoDevolucao: "Boa" });
  expect(now()).toEqual([[], 2, "SERIAL_STATUS_AVAILABLE"]);
});

it("a unit with a number of its own is known by it in a contract whose next month is there, and free once it is taken out", async () => {
  const { id: produtoId = "" } = ana
    .records(ProdutoSchema)
    .create({ nome: "Roteador", un: "UN", valorUnitario: 300, situacao: "ATIVO", hasSerialControl: true });
  const serialNumbers = ["RT-1", "RT-2"];
  moveStock(ana, { origem: "MANUAL", origemId: produtoId }, [
    { lineId: "1", produtoId, quantidade: 2, serial: { serialNumbers } },
  ]);
  const unit = (serialNumber: string) => ana.records(SerialSchema).first({ match: { serialNumber } })!;
  const lent = (number: string) => ({
    ...{ produtoId, quantidade: 1, comodato: true },
    serial: { ids: [unit(number).id!], serialNumbers: [number] },
  });
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "TIPO_CONTRACT", pessoa: { id: "cafe" }, contract: {}, produtos: [lent("RT-1")] },
  });
  // The next month has to exist before the second unit is added, since the test is about a change
  // to a contract that already has one.
  await post(`/pedidos/${pedido.id}/clone`);
  const { pedido: both } = await post<{ pedido: PedidoJson }>(`/pedidos/${pedido.id}/produtos`, {
    product: lent("RT-2"),
  });
  const now = () => [
    ana
      .records(CustodiaSchema)
      .list({ match: { produtoId, status: "CUSTODIA_STATUS_ATIVA" } })
      .map(({ serialNumber }) => serialNumber)
      .toSorted(),
    unit("RT-2").status,
  ];
  expect(now()).toEqual([serialNumbers, "SERIAL_STATUS_LOANED"]);
  // The added line is the second one in the answer. Its removal frees RT-2 and must not touch
  // RT-1, which is on the line before it.
  await shop.call(ana, "DELETE", `/pedidos/${pedido.id}/produtos/${both.produtos![1]!.id}`);
  expect(now()).toEqual([["RT-1"], "SERIAL_STATUS_AVAILABLE"]);
});

it("nobody has what was lent with a sale that is deleted, and again once it comes out of the bin", async () => {
  const { id: produtoId = "" } = ana
    .records(ProdutoSchema)
    .create({ nome: "Bandeja", un: "UN", valorUnitario: 30, situacao: "ATIVO", hasSerialControl: true });
  moveStock(ana, { origem: "MANUAL", origemId: produtoId }, [
    { lineId: "1", produtoId, quantidade: 1, serial: { serialNumbers: ["BD-1"] } },
  ]);
  const ids = [ana.records(SerialSchema).first({ match: { serialNumber: "BD-1" } })!.id!];
  const produtos = [{ produtoId, quantidade: 1, locacao: true, serial: { ids, serialNumbers: ["BD-1"] } }];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: "cafe" }, produtos },
  });
  const out = () => ana.records(CustodiaSchema).list({ match: { produtoId, status: "CUSTODIA_STATUS_ATIVA" } });
  const now = () => [out().length, ana.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal];
  await shop.call(ana, "DELETE", `/pedidos/${pedido.id}`);
  // The only unit is back in stock as soon as the sale is in the bin, without anybody having
  // returned it.
  expect(now()).toEqual([0, 1]);
  await post("/audit/restore", { module: "pedido", recordId: pedido.id });
  // Restoring the sale lends the unit again, so it leaves stock as it did the first time.
  expect(now()).toEqual([1, 0]);
  // What came back before is in stock once.
  await post(`/custodias/${out()[0]!.id}/devolver`, { condicaoDevolucao: "Boa" });
  await post(`/pedidos/${pedido.id}/cancel`, { reason: "Não serviu" });
  expect(now()).toEqual([0, 1]);
});

// The small pair has a record for each piece, while with the large one several pieces share a
// record. Raising the quantity has to work for both.
it.each([
  [3, 5],
  [60, 80],
])(
  "who rents %i pieces, and %i from the second month on, has just these, and the shop has all once they are back",
  async (few, more) => {
    // The names and the id of the payment method carry the larger quantity, which keeps the two
    // runs apart in the shared shop.
    const name = `Cadeira ${more}`;
    const { id: produtoId = "" } = ana
      .records(ProdutoSchema)
      .create({ nome: name, un: "UN", valorUnitario: 90, situacao: "ATIVO" });
    ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, `pix-${more}`);
    const produtos = [{ produtoId, quantidade: few, valorUnitario: 10, locacao: true }];
    const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: { tipo: "TIPO_CONTRACT", pessoa: { id: "cafe" }, contract: {}, produtos },
    });
    const { pedido: next } = await post<{ pedido: PedidoJson }>(`/pedidos/${pedido.id}/clone`);
    const payments = [{ formaPagamentoId: `pix-${more}`, valorPago: pedido.valorTotal }];
    // Paying the first month leaves it at the smaller quantity, so the larger one holds from the
    // next month on.
    await post(`/pedidos/${pedido.id}/payments`, { payments });
    const line = next.produtos![0]!;
    const product = { ...line, quantidade: more };
    await shop.call(ana, "PUT", `/pedidos/${next.id}/produtos/${line.id}`, { product });
    const held = () => ana.records(CustodiaSchema).list({ match: { produtoId, status: "CUSTODIA_STATUS_ATIVA" } });
    const now = () => [
      held().reduce((sum, { quantidade = 1 }) => sum + quantidade, 0),
      ana.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal,
    ];
    // Adds up quantities instead of counting records, since one record can stand for many pieces.
    // With 3 and 5 the sum is 5 and not 8: just the two additional ones have left.
    expect(now()).toEqual([more, -more]);
    // No quantity is sent, so each record comes back as a whole, however many pieces it holds.
    for (const { id } of held()) await post(`/custodias/${id}/devolver`, { condicaoDevolucao: "Boa" });
    expect(now()).toEqual([0, 0]);
  },
);

it("of a rented kit its parts come back, as they have left", async () => {
  const products = ana.records(ProdutoSchema);
  const [table, chair] = ["Mesa", "Cadeira avulsa"].map(
    (nome) => products.create({ nome, un: "UN", valorUnitario: 20, situacao: "ATIVO" }).id!,
  );
  const composicao = [
    { id: "a", itemId: table, quantidade: 1 },
    { id: "b", itemId: chair, quantidade: 4 },
  ];
  const kit = {
    nome: "Jogo de mesa",
    un: "UN",
    valorUnitario: 40,
    situacao: "ATIVO",
    composto: true,
    composicao,
  } as const;
  const { id: produtoId = "" } = products.create(kit);
  const produtos = [{ produtoId, quantidade: 2, locacao: true }];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: "cafe" }, produtos },
  });
  // The optional access is for the time when the kit is hidden and may not be found. Its own total
  // is expected to stay 0: just the parts move.
  const stock = () => [table, chair, produtoId].map((id) => Number(products.find(id!)?.quantidadeEstoqueTotal ?? 0));
  // Two kits of one table and four chairs: -2 and -8. Further snapshots are added after each step,
  // and all are compared at the end.
  const seen = [stock()];
  const [one] = ana.records(CustodiaSchema).list({ match: { produtoId } });
  await post(`/custodias/${one!.id}/devolver`, { condicaoDevolucao: "Boa" });
  seen.push(stock());
  await post(`/custodias/${one!.id}/reativar`, { motivo: "Engano" });
  seen.push(stock());
  // Another kit has taken its place meanwhile.
  products.hide(produtoId);
  // The kit can't be looked up as usual now, and still its parts have to come back: one table and
  // four chairs.
  await post(`/custodias/${one!.id}/devolver`, { condicaoDevolucao: "Boa" });
  seen.push(stock());
  products.restore(produtoId);
  await post(`/custodias/${one!.id}/reativar`, { motivo: "Engano" });
  // The product is no longer a kit when the piece comes back. What returns has to be the parts
  // that left, not one unit of the product itself.
  products.update(produtoId, { ...products.get(produtoId), composto: false, composicao: [] });
  await post(`/custodias/${one!.id}/devolver`, { condicaoDevolucao: "Boa" });
  seen.push(stock());
  // The second kit is still out and comes back with the cancelling, from -1 and -4 to 0. The first
  // one, already returned, isn't added again.
  await post(`/pedidos/${pedido.id}/cancel`, { reason: "Choveu" });
  expect([...seen, stock()]).toEqual([
    [-2, -8, 0],
    [-1, -4, 0],
    [-2, -8, 0],
    [-1, -4, 0],
    [-1, -4, 0],
    [0, 0, 0],
  ]);
});
