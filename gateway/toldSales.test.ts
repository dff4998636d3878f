/** Who gives away what is the shop's, or keeps what a customer has paid, is told of, once a day. */
import { afterAll, expect, it, vi } from "vitest";
import { ApprovalSchema } from "#schema/approval/approval_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { type PedidoJson, PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { type PersonJson, PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { CupomSchema, type ImprimirSorteioResponseJson, SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { Context } from "./core/context.ts";
import { issueLetter, spendLetter } from "./modules/titles/shared/creditLetters.ts";
import { inboxOf } from "./core/notifications.ts";
import { mailsTo } from "./core/outbox.ts";
import { outcome } from "./core/testCompanies.ts";
import { cashbackOfWeek } from "./modules/titles/sales.rules.ts";
import { openShop } from "./gainsShop.ts";

/**
 * The tests share this shop as well, and what is told of somebody adds up within a day. Most tests
 * therefore hire people of their own, and amounts expected later in a test include the earlier
 * ones.
 */
const { shop, boss, hire, allow, post, toldOf, sell, note } = await openShop();
afterAll(() => shop.close());

it("what somebody has paid of a colleague's sale stays his, also in the minute after he paid", async () => {
  const [rui, eva] = [hire("Rui"), hire("Eva", "cashier")];
  const [zica, friend] = ["Zica", "Amigo"].map((name) => boss.records(PersonSchema).create({ name }).id);
  // 200 is only part of the 689.00, so these sales are still open when their customer is changed.
  const pay = (id = "") =>
    post(eva, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 200 }] });
  const rename = (id = "", to = "") =>
    post(eva, `/pedidos/${id}`, { pedido: { pessoa: { id: to } }, updateMask: { paths: ["pessoa"] } }, "PUT");
  const write = async (by: Context) =>
    (
      await post<{ pedido: PedidoJson }>(by, "/pedidos", {
        pedido: { tipo: "ped", pessoa: { id: zica }, produtos: [{ produtoId: "grinder", quantidade: 1 }] },
      })
    ).pedido.id;
  const told = () => inboxOf(boss, "loja.admin").filter(({ body = "" }) => body.includes("de Zica para Amigo"));
  // Her own slip, corrected at once.
  const slip = await write(eva);
  await pay(slip);
  await rename(slip, friend);
  expect(told()).toEqual([]);
  const sale = await write(rui);
  await pay(sale);
  await rename(sale, friend);
  expect(told()).toHaveLength(1);
});

it("nor is what somebody has paid or left, who is only a typed name, another one's", async () => {
  const nadir = hire("Nadir", "cashier");
  // `allow` gives back a function that takes the rights away again. It is called at the end of the
  // test, or later ones would run with more rights than they mean to.
  const forbid = allow("vendas.os.cria", "vendas.os.altera");
  const friend = boss.records(PersonSchema).create({ name: "Fabiana Luz" }).id;
  const write = async (more: PedidoJson = {}) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const pedido = { tipo: "ped", pessoa: { nome: "Dona Zulmira" }, produtos, ...more };
    return (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido.id!;
  };
  const pay = (id: string, valorPago: number) =>
    post(nadir, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  // `outcome` waits for the request and hands a refusal back as text, so a rename that is held up
  // doesn't end the test by throwing.
  const rename = (by: Context, id: string, pessoa: object) =>
    outcome(post(by, `/pedidos/${id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } }, "PUT"));
  // What is counted is a message that moves something away from a name ending in Zulmira; several
  // hits in one message count separately.
  const told = () => inboxOf(boss, "loja.admin").flatMap(({ body = "" }) => body.match(/Zulmira para/g) ?? []);
  const [step, merged, other] = [await write(), await write(), await write({ pessoa: { id: friend } })];
  for (const id of [step, merged]) await pay(id, 400);
  // The new name shares a word with the old one and could be a correction. The next step goes on
  // to Fabiana Luz, which shares a word with this one, but the message has to name the Zulmira
  // from before, or two small steps would hide one large one.
  await rename(nadir, step, { nome: "Zulmira Fabiana" });
  expect(told()).toEqual([]);
  await rename(nadir, step, { id: friend });
  // Merging reaches the same end without any rename: the paid order of Dona Zulmira goes into one
  // that belongs to the friend.
  await post(nadir, "/pedidos/mescla", { tipo: "ped", ids: [other, merged], pessoaId: friend });
  expect(told()).toHaveLength(2);

  // Two Marias may be one.
  const maria = await write({ pessoa: { nome: "Maria Souza" }, previsaoEntrega: new Date().toISOString() });
  await pay(maria, 689);
  await rename(hire("Rita"), maria, { nome: "Maria Amiga" });
  const { title, read } = inboxOf(boss, "loja.admin").at(-1)!;
  // A shared first name leaves the matter in doubt, so the message is there but already marked as
  // read.
  expect([title, read]).toEqual([expect.stringMatching(/, de Maria Souza para Maria Amiga$/), true]);

  const awaited = await write({
    previsaoEntrega: new Date(Date.now() + 86_400_000).toISOString(),
    pessoa: { nome: "Dona Zulmira", telefone: "31988887777" },
  });
  await pay(awaited, 689);
  // The name stays and only the phone changes, so the warning goes to the old number, where the
  // customer who has paid can still see it. Together with the change of person after it, this adds
  // one message for the admin, from 2 to 3.
  await rename(nadir, awaited, { nome: "Dona Zulmira", telefone: "31911110000" });
  expect(mailsTo(shop.store, "31988887777").map(({ text }) => text)).toEqual([
    expect.stringMatching("agora vão para outro telefone"),
  ]);
  await rename(nadir, awaited, { id: friend });
  expect(told()).toHaveLength(3);
  const phone = await write({ pessoa: { telefone: "31988886666" } });
  await pay(phone, 400);
  await rename(nadir, phone, { id: friend });
  // With no name typed, the phone stands in the message in place of one.
  expect(inboxOf(boss, "loja.admin").some(({ body = "" }) => body.includes("de 31988886666 para"))).toBe(true);
  // Nor by a record that bears her name for as long as it takes.
  const people = boss.records(PersonSchema);
  const marta = people.create({ name: "Marta Souza" });
  const hers = await write({ pessoa: { id: marta.id }, previsaoEntrega: new Date().toISOString() });
  await pay(hers, 689);
  // Here the order keeps its customer, and the customer's record takes the friend's name instead.
  // Carrying that name over into the paid order is refused until somebody releases it.
  people.update(marta.id!, { ...marta, name: "Fabiana Luz" });
  expect(await outcome(post(nadir, `/pedidos/${hers}/sincroniza-pessoa`, {}))).toMatch("precisa de liberação");
  // Nothing has been paid here, but a machine has been left for repair, which counts like money.
  // The boss wrote the order, and Raul changes its customer.
  await rename(hire("Raul"), await write({ tipo: "os", os: { numeroSerie: "X-1001" } }), { id: friend });
  expect(told()).toHaveLength(4);
  // Nor does it wait for a second record with her name, unless that was there before.
  const repair = (id: string) => write({ tipo: "os", os: { modelo: "Cafeteira" }, pessoa: { id } });
  const register = () => people.create({ name: "Dona Zulmira" }).id!;
  const [own, earlier] = [register(), register()];
  // The orders have to be later than the records `own` and `earlier`, and the record made further
  // down later than the orders. The faked clock is moved on by a second each time, as it would
  // otherwise stand still.
  vi.useFakeTimers({ now: Date.now() + 1000, toFake: ["Date"] });
  const [left, moved] = [await repair(own), await repair(own)];
  vi.setSystemTime(Date.now() + 1000);
  // This record has the same name and was there before the order, so the order may simply have
  // been put under the wrong one of two. The record made for the next rename came after the order,
  // and that change is told.
  await rename(shop.as("raul"), moved, { id: earlier });
  expect(told()).toHaveLength(4);
  await rename(shop.as("raul"), left, { id: register() });
  vi.useRealTimers();
  expect(told()).toHaveLength(5);
  // Nor does her machine stand in the order of somebody else.
  for (const numeroSerie of ["X-1002", "S/N"]) await write({ tipo: "os", os: { numeroSerie } });
  // "x1002" is recognised as "X-1002", whatever its case and hyphen. "S/N" stands on two orders as
  // well, but brings no message: the one about x1002 is still the newest after it.
  const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("raul"), "/pedidos", {
    pedido: { tipo: "os", pessoa: { id: friend }, os: { numeroSerie: "x1002" } },
  });
  await post(shop.as("raul"), "/pedidos", {
    pedido: { tipo: "os", pessoa: { id: friend }, os: { numeroSerie: "S/N" } },
  });
  forbid();
  expect(inboxOf(boss, "loja.admin").at(-1)?.body).toMatch(
    `Nº ${pedido.numero}, de Fabiana Luz: x1002 já está aqui em nome de Dona Zulmira`,
  );
});

it("a letter's code that somebody has typed on an earlier day is told of, where its holder can't be", async () => {
  const lia = hire("Lívia", "cashier");
  const { id } = boss.records(PersonSchema).create({ name: "Zélia" });
  // 1378 is enough for two sales of 689. Zélia's record holds no contacts, so nobody can let her
  // know that her letter is being used.
  const { codigo: cartaCreditoId } = issueLetter(boss, { pessoa: { id, nome: "Zélia" }, valor: 1378 });
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).first({ match: { nome: "Carta de crédito" } })!;
  const spend = async (by: Context) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(by, "/pedidos", { pedido: { pessoa: { id }, produtos } });
    const payments = [{ formaPagamentoId, cartaCreditoId, valorPago: 689 }];
    await post(by, `/pedidos/${pedido.id}/payments`, { payments });
    return toldOf("Lívia");
  };
  // The same spending is fine on the first day and told a day later, when Lívia already had the
  // code from before. The amount is 689.00, that of the second sale alone.
  expect(await spend(lia)).toEqual([]);
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  expect(await spend(shop.as("lívia"))).toEqual([expect.stringMatching(/^Lívia: R\$\s689,00 pagos com cartas/)]);
  vi.useRealTimers();
});

it("whoever uses a letter that he has just written is told of, unless somebody has agreed to that exchange", async () => {
  const micaela = hire("Micaela", "cashier");
  const { id } = boss.records(PersonSchema).create({ name: "Nina" });
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).first({ match: { nome: "Carta de crédito" } })!;
  const exchange = async (origemId: string) => {
    const origin = { origem: "DEVOLUCAO", origemId };
    // The origin ties the letter to a return. An approval with that `recordId` and the same amount
    // covers the exchange named "agreed"; the one named "other" has none, and is told though
    // everything else is alike.
    const { id: cartaCreditoId } = issueLetter(micaela, { pessoa: { id, nome: "Nina" }, valor: 689, ...origin });
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(micaela, "/pedidos", {
      pedido: { pessoa: { id }, produtos },
    });
    const payments = [{ formaPagamentoId, cartaCreditoId, valorPago: 689 }];
    await post(micaela, `/pedidos/${pedido.id}/payments`, { payments });
    return toldOf("Micaela");
  };
  const agreed = { type: "vendas.devolucao.dinheiro", recordId: "agreed", scope: { valor: 689 } };
  boss.records(ApprovalSchema).create({ ...agreed, status: "STATUS_GRANTED" });
  expect(await exchange("agreed")).toEqual([]);
  expect(await exchange("other")).toEqual([expect.stringMatching(/^Micaela: R\$\s689,00 pagos com cartas/)]);
  // What is left of it could pay a stranger's bill: her exchanges don't hide that.
  const { id: reference = "" } = issueLetter(micaela, { pessoa: { id, nome: "Nina" }, valor: 749 });
  // `issueLetter` takes 749 in whole units, `spendLetter` takes cents: 689.00 + 60.00 use up the
  // letter. The second part is told on its own as paid with what was left, beside the line about
  // her exchanges, which is why the list only has to contain it.
  for (const amount of [689_00, 60_00]) spendLetter(micaela, { reference, amount, personId: id });
  expect(toldOf("Micaela")).toContainEqual(expect.stringMatching(/^Micaela: R\$\s60,00 pagos com o resto de cartas/));
});

it("paid goods that were taken along, and wait for their customer again, are told of", async () => {
  const teobaldo = hire("Teobaldo");
  // The mask is made from the keys of the change, so a key whose value is null is sent as well and
  // clears the field.
  const order = async (by: Context, pedido: PedidoJson, id: string) =>
    void (await post(by, `/pedidos/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } }, "PUT"));
  const id = await sell(boss, { pessoa: { nome: "Fabiana" } });
  await order(boss, { dataHoraEntrega: new Date().toISOString() }, id);
  // The cast is needed because the type has no null for the delivery time. The boss had set that
  // time, and Teobaldo takes it away.
  await order(teobaldo, { dataHoraEntrega: null } as unknown as PedidoJson, id);
  expect(toldOf("Teobaldo")).toEqual(["Teobaldo deixou 1 venda já entregue à espera do cliente hoje"]);
});

it("a coupon that is printed again says so, and whoever prints those of others is told of", async () => {
  const [gil, hana] = [hire("Gil", "cashier"), hire("Hana", "cashier")];
  // At 300 for each coupon, a sale of 689.00 brings two. Gil sells first, so in the order of their
  // numbers the first two coupons are his and the other two Hana's.
  const { id = "" } = boss.records(SorteioSchema).create({ nome: "Natal", aCada: 300 });
  await sell(gil);
  await sell(hana);
  const cuponsIds = boss.records(CupomSchema).list({ orderBy: [{ fieldName: "numero" }] });
  const print = async (by: Context, coupons = cuponsIds) => {
    const body = { id, cuponsIds: coupons.map((coupon) => coupon.id) };
    const { response } = await post<ImprimirSorteioResponseJson>(by, "/sorteios/imprimir", body);
    // `data` is itself a JSON text within the answer and has to be parsed once more.
    return (JSON.parse(response!.data!) as { cupons: { via: string }[] }).cupons.map(({ via }) => via);
  };
  const first = expect.stringMatching(/^Impresso em .* por Gil$/) as string;
  const again = expect.stringMatching(/^2ª via de .* por Hana; a anterior, de .* por Gil$/) as string;
  const own = cuponsIds.slice(0, 2);
  // Ids that are sent twice print once, and as a first print. Hana's later print of the same two
  // names both people and both times, and counts as two coupons of a colleague.
  expect(await print(gil, [...own, ...own])).toEqual([first, first]);
  expect(toldOf("Gil")).toEqual([]);
  expect(await print(hana, own)).toEqual([again, again]);
  expect(toldOf("Hana")).toEqual(["Hana imprimiu 2 cupons de Natal de colegas ou de outro dia"]);
  // The draw is taken out so that sales in later tests bring no coupons of it.
  boss.records(SorteioSchema).remove(id);
});

it("whoever asks for another amount for each coupon, once customers have some, is told of", async () => {
  const forbid = allow("vendas.sorteio.altera");
  const igor = hire("Igor");
  const { id = "" } = boss.records(SorteioSchema).create({ nome: "Páscoa", aCada: 600 });
  const ask = (aCada: number) =>
    post(igor, "/sorteios/update", { id, sorteio: { aCada }, updateMask: { paths: ["aCada"] } }, "PUT");
  // No customer holds a coupon yet, so the change from 600 to 50 matters to nobody. After the sale
  // below the way back to 600 is told, although it makes coupons dearer, not cheaper.
  await ask(50);
  expect(toldOf("Igor")).toEqual([]);
  await sell(igor);
  await ask(600);
  expect(toldOf("Igor")).toEqual(["Igor mudou o valor por cupom do sorteio Páscoa"]);
  boss.records(SorteioSchema).remove(id);
  forbid();
});

it("an item under the name of a dearer one, or with more raw material than it costs, is told as sold for less", async () => {
  const joel = hire("Joel");
  boss.records(ServicoSchema).create({ nome: "Curso de barista, 8 horas", valorUnitario: 790 });
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Afiação", valorUnitario: 130 });
  const butter = { nome: "Manteiga", un: "KG", precoCusto: 38, situacao: "ATIVO" } as const;
  const { id: produtoId } = boss.records(ProdutoSchema).create(butter);
  const pix = { nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true };
  const { id: pixId } = boss.records(PaymentMethodSchema).create(pix);
  const serve = (servico: object) => sell(joel, { produtos: [], servicos: [{ quantidade: 1, ...servico }] }, pixId);
  await serve({ servicoNome: "Visita", valorUnitario: 60 });
  // One kilo of butter costs 38, well under the price of 130, and that passes as ordinary
  // material.
  await serve({ servicoId, composicao: [{ produtoId, quantidade: 1 }] });
  // Both at their full price.
  await serve({ servicoId, servicoNome: "Afiação (e curso de barista, 8 horas)", valorUnitario: 920 });
  expect(toldOf("Joel")).toEqual([]);
  // The comma and the capital letter are left out, yet the name is still taken for the service at
  // 790, so 790 − 1 = 789.00 is told. "Visita" above resembles nothing in the list and passes at
  // 60.
  await serve({ servicoNome: "curso de barista 8 horas", valorUnitario: 1 });
  expect(toldOf("Joel")).toEqual([expect.stringMatching(/^Joel: R\$\s789,00 em devoluções/)]);
  await serve({ servicoId, composicao: [{ produtoId, quantidade: 3 }] });
  // Three kilos cost 114, still less than the price of 130, but 49.00 is added: 114 less 65, half
  // of that price. The sum rises from 789.00 to 838.00.
  expect(toldOf("Joel")).toEqual([expect.stringMatching(/^Joel: R\$\s838,00 em devoluções/)]);
  // Whoever packs a card finds the grinder on his list.
  const { id: card } = boss
    .records(ProdutoSchema)
    .create({ nome: "Cartão", un: "UN", valorUnitario: 5, situacao: "ATIVO" });
  for (const nome of ["Cartão (com fita)", "Cartão (e 1 Moedor)"])
    await sell(joel, { produtos: [{ produtoId: card, nome, quantidade: 1 }] }, pixId);
  // Ribbon in the name of a card adds nothing. "1 Moedor" is recognised as the grinder at 689.00,
  // sold here for 5.00, so 684.00 joins the 838.00 from before.
  expect(toldOf("Joel")).toEqual([expect.stringMatching(/^Joel: R\$\s1\.522,00 em devoluções/)]);
});

it("a dish with another meat at the same price is no sale for less", async () => {
  const products = boss.records(ProdutoSchema);
  const [chicken, beef, shrimps] = [16, 60, 340].map(
    (precoCusto) => products.create({ nome: "Carne", un: "KG", precoCusto }).id!,
  );
  // An undefined quantity falls back to 0.2, so `serve` with one argument changes the meat and
  // leaves the weight as it is in the recipe.
  const parts = (id: string, quantidade = 0.2) => [{ id: "1", itemId: id, produtoId: id, quantidade }];
  const dish = { nome: "Marmita", un: "UN", valorUnitario: 90, situacao: "ATIVO", composto: true } as const;
  const { id: produtoId } = products.create({ ...dish, composicao: parts(chicken!) });
  const cook = hire("Dalva");
  const serve = (meat = "", quantidade?: number) =>
    sell(cook, { produtos: [{ produtoId, quantidade: 1, composicao: parts(meat, quantidade) }] });
  // The recipe's chicken costs 0.2 × 16 = 3.20 and this beef 0.2 × 60 = 12.00. The dish costs 8.80
  // more to make, which still passes at a price of 90.
  await serve(beef);
  expect(toldOf("Dalva")).toEqual([]);
  // 0.25 × 60 = 15.00 is 11.80 above the chicken, and now the whole difference is told, not just
  // the part above some limit.
  await serve(beef, 0.25);
  expect(toldOf("Dalva")).toEqual([expect.stringMatching(/^Dalva: R\$\s11,80 em devoluções/)]);
  await serve(shrimps);
  // The shrimps cost 68.00, which is 64.80 more than the chicken; with the 11.80 from before that
  // makes 76.60.
  expect(toldOf("Dalva")).toEqual([expect.stringMatching(/^Dalva: R\$\s76,60 em devoluções/)]);
});

it("what somebody sells too cheap in another one's order is told as his", async () => {
  const olivia = hire("Olívia", "cashier");
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "ped", produtos } });
  // A quarter of a grinder is charged in the boss's order, and three quarters of 689.00 are
  // 516.75. The boss receives the money below, but the amount is put down to Olívia, who entered
  // the item.
  await post(olivia, `/pedidos/${pedido.id}/produtos`, { product: { produtoId: "grinder", quantidade: 0.25 } });
  // The total is read again here, since the answer to the first request is from before Olívia's
  // item.
  const { valorTotal: valorPago } = boss.records(PedidoSchema).get(pedido.id!);
  await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  expect(toldOf("Olívia")).toEqual(["Olívia: R$ 516,75 em devoluções, descontos e retiradas hoje"]);

  // A cheaper table that was chosen before the goods came is of whoever has entered these.
  const itens = [{ produtoId: "grinder", preco: 600 }];
  const { id: tabelaPreco } = boss
    .records(TabelaPrecoSchema)
    .create({ nome: "Atacado", aplicacao: "APLICACAO_MANUAL", itens });
  const { pedido: empty } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "ped" } });
  const table = { pedido: { tabelaPreco }, updateMask: { paths: ["tabelaPreco"] } };
  await post(hire("Otávio"), `/pedidos/${empty.id}`, table, "PUT");
  await post(shop.as("otávio"), `/pedidos/${empty.id}/produtos`, { product: { produtoId: "grinder", quantidade: 1 } });
  await post(boss, `/pedidos/${empty.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 600 }] });
  // The table asks 600 instead of 689, so 89.00 is lost. When it was chosen the order was empty
  // and there was nothing to lose; the loss comes with the item.
  expect(toldOf("Otávio")).toEqual(["Otávio: R$ 89,00 em devoluções, descontos e retiradas hoje"]);
});

it("own prices of colleagues, and of who has bought nothing for months, are told quietly, whatever pays them", async () => {
  const register = (nome: string) => ({ id: boss.records(PersonSchema).create({ name: nome }).id!, nome });
  const fresh = register("Pensão");
  // Pousada and Selma are registered 70 days in the past, so that by now they could have bought
  // for months and haven't. Pensão was registered just before, at the real time.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 70 * 86_400_000 });
  const buyers = ["Pousada", "Selma"].map(register);
  boss.records(PedidoSchema).create({ tipo: "ped", situacao: "FECHADO", createdAt: new Date().toISOString() });
  vi.useRealTimers();
  const methods = boss.records(PaymentMethodSchema);
  const { id: pix } = methods.create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true });
  const itens = [{ produtoId: "grinder", preco: 600 }];
  const clientes = [fresh, ...buyers].map(({ id }) => ({ clienteId: id }));
  boss.records(TabelaPrecoSchema).create({ nome: "Da casa", aplicacao: "APLICACAO_AUTOMATICA", clientes, itens });
  // The cashier has the same name as one of the customers, and that is what makes this customer's
  // own price one of a colleague.
  hire("Selma", "cashier");
  vi.useFakeTimers({ toFake: ["Date"] });
  // Who has just been registered can't have bought for months.
  await sell(shop.as("selma"), { pessoa: fresh }, pix);
  // Each sale is 89.00 under the usual price. On the first day both count: 178.00. Fifty days
  // later Pousada has bought not so long ago and drops out, while Selma still counts as a
  // colleague: 89.00.
  for (const days of [0, 50]) {
    vi.setSystemTime(Date.now() + days * 86_400_000);
    for (const pessoa of buyers) await sell(shop.as("selma"), { pessoa }, pix);
  }
  vi.useRealTimers();
  const of = "em preços próprios de colegas e de clientes que não compravam há meses hoje";
  expect(toldOf("Selma")).toEqual([`Selma: R$ 178,00 ${of}`, `Selma: R$ 89,00 ${of}`]);
});

it("cashback for those who buy again and again at the same till is told by colleague", async () => {
  // This record with the id "loja" stays for the tests after this one; the one about service fees
  // reads it with `get` and doesn't create it.
  boss.records(ConfigSchema).create({ nome: "Loja", financeiro: { cashbackPercentual: 5 } }, "loja");
  const [inara, joana] = [hire("Inara", "cashier"), hire("Joana", "cashier")];
  const people = boss.records(PersonSchema);
  const friends = ["Amiga A", "Amiga B"].map((name) => people.create({ name }));
  const buy = (by: Context, { id, name: nome }: PersonJson) => sell(by, { pessoa: { id, nome } });
  // Once a day at each till is nobody's business.
  for (const friend of friends) for (const by of [inara, joana]) await buy(by, friend);
  expect([toldOf("Inara"), toldOf("Joana")]).toEqual([[], []]);
  for (const friend of friends) await buy(inara, friend);
  // 5% of 689.00 is 34.45. Of each friend's two purchases at Inara's till only one counts, so two
  // friends make 68.90 and not 137.80.
  expect(toldOf("Inara")).toEqual(["Inara: R$ 68,90 de cashback para quem compra muitas vezes hoje"]);
  vi.useFakeTimers({ toFake: ["Date"] });
  // One purchase a day looks harmless by itself. Over five more days it becomes too many, and
  // 34.45, the cashback of one sale, is told.
  for (let day = 1; day <= 5; day++) {
    vi.setSystemTime(Date.now() + 86_400_000);
    await buy(shop.as("joana"), friends[0]!);
  }
  vi.useRealTimers();
  expect(toldOf("Joana")).toEqual(["Joana: R$ 34,45 de cashback para quem compra muitas vezes hoje"]);
});

it("what a repair ends for less is no loss while its parts are here", async () => {
  const forbid = allow("vendas.os.cria", "vendas.os.altera", "vendas.os.exclui");
  const davi = hire("Davi");
  const os = { defeitoReclamado: "Não mói" };
  const produtos = [{ id: "gone", produtoId: "grinder", quantidade: 1 }];
  const repair = async () =>
    (await post<{ pedido: PedidoJson }>(davi, "/pedidos", { pedido: { tipo: "os", os, produtos } })).pedido.id;
  const [declined, fetched] = [await repair(), await repair()];
  // Printing this form for one of the two repairs is all that sets them apart. Its parts count as
  // handed out, so ending it costs the shop 689.00, while the declined one still has its parts
  // here.
  await post(davi, "/pedidos/print", { ids: [fetched], modelo: "OsRequisicaoPecas" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  for (const id of [declined, fetched]) await post(shop.as("davi"), `/pedidos/${id}/cancel`, { reason: "Caro" });
  vi.useRealTimers();
  forbid();
  expect(toldOf("Davi")).toEqual([expect.stringMatching(/^Davi: R\$\s689,00 em devoluções, descontos e retiradas/)]);
});

it("so does a released price that its customer has declined, and somebody pays, also in a merged quote", async () => {
  const yago = hire("Yago");
  const produtos = [{ produtoId: "grinder", quantidade: 1, valorUnitario: 480 }];
  const quote = async (answer: PedidoJson = {}) => {
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "orc", produtos } });
    const respostaClienteInfo = { respondidoEm: new Date(Date.now() + 1000).toISOString() };
    const quotes = boss.records(PedidoSchema);
    const liberacao = { userId: "loja.admin", liberadoEm: pedido.createdAt };
    // The records are written directly, with a release at the time of creation and an answer one
    // second later, so the customer has answered a price that was already released.
    quotes.update(pedido.id!, { ...quotes.get(pedido.id!), ...answer, respostaClienteInfo, liberacao });
    return pedido.id!;
  };
  const order = (id: string) =>
    post(yago, `/pedidos/${id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  const declined = { respostaCliente: "RESPOSTA_CLIENTE_RECUSADO" } as const;
  await order(await quote());
  expect(toldOf("Yago")).toEqual([]);
  await order(await quote(declined));
  // The quote asks 480 instead of 689, a loss of 209.00. The release covers that as long as the
  // customer hasn't declined; the same price after a refusal is told.
  expect(toldOf("Yago")).toEqual([expect.stringMatching(/^Yago: R\$\s209,00 em devoluções, descontos/)]);
  const ids = [await quote(declined), await quote()];
  const { pedido } = await post<{ pedido: PedidoJson }>(yago, "/pedidos/mescla", { tipo: "orc", ids });
  await order(pedido.id!);
  // The merged quote holds two grinders, and one declined part is enough for both to count: 209.00
  // + 2 × 209.00 = 627.00. Merging thus can't cover up a refusal.
  expect(toldOf("Yago")).toEqual([expect.stringMatching(/^Yago: R\$\s627,00 em devoluções, descontos/)]);
});

it("so does credit for somebody whom nobody knows, for who has planned it, whoever makes it effective", async () => {
  const [wagner, quirina] = [hire("Wagner"), hire("Quirina", "cashier")];
  const credit = { nome: "Na conta", tipoPagamento: "CREDIARIO", disponivelVenda: true, lancarContasReceber: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(credit);
  const { id } = wagner.records(PersonSchema).create({ name: "Fulano de Tal" });
  const order = { pessoa: { id }, produtos: [{ produtoId: "grinder", quantidade: 1 }] };
  const { pedido } = await post<{ pedido: PedidoJson }>(wagner, "/pedidos", { pedido: order });
  const payments = [{ formaPagamentoId, valorPago: 689 }];
  // With postings skipped the credit is only planned. Quirina makes it effective later, but has
  // neither registered the customer nor chosen the credit, so her list stays empty.
  await post(wagner, `/pedidos/${pedido.id}/payments`, { skipFinancialPostings: true, payments });
  await post(quirina, `/pedidos/${pedido.id}/effectuate`, {});
  expect([toldOf("Quirina"), toldOf("Wagner")]).toEqual([[], ["Wagner: R$ 689,00 em vendas a prazo a conferir hoje"]]);
});

it("so does what somebody has typed as paid by a transfer, and taken back with its sale or before", async () => {
  const xico = hire("Xico", "cashier");
  const transfer = { nome: "Transferência", tipoPagamento: "TRANSFERENCIA BANCARIA", disponivelVenda: true };
  const { id: method } = boss.records(PaymentMethodSchema).create(transfer);
  const [whole, apart] = [await sell(xico, {}, method), await sell(xico, {}, method)];
  const { id: payment } = boss.records(PedidoSchema).get(apart).pagamentos![0]!;
  // Taking back the payment alone isn't told yet, as the sale is still there to be paid. Once both
  // sales are cancelled both transfers count, 2 × 689.00 = 1,378.00, whether the payment went with
  // its sale or before it.
  await post(xico, `/pedidos/${apart}/payments/${payment}/cancel`, { reason: "Engano" });
  expect(toldOf("Xico")).toEqual([]);
  for (const id of [whole, apart]) await post(xico, `/pedidos/${id}/cancel`, { reason: "Desistiu" });
  expect(toldOf("Xico")).toEqual([expect.stringMatching(/^Xico: R\$\s1\.378,00 em devoluções, descontos/)]);
});

it("what is paid without money stands in the word of the day", async () => {
  const olga = hire("Olga", "cashier");
  // `naoMovimentaCaixa` marks a payment that puts nothing into the till, so the full price of
  // 689.00 counts as given away.
  const barter = { nome: "Permuta", tipoPagamento: "OUTROS", naoMovimentaCaixa: true, disponivelVenda: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(barter);
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(olga, "/pedidos", { pedido: { produtos } });
  await post(olga, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId, valorPago: 689 }] });
  expect(toldOf("Olga")).toEqual([expect.stringMatching(/^Olga: R\$\s689,00 em devoluções, descontos/)]);
});

it("and so does a letter that is said to be paid by a boleto", async () => {
  const vendor = hire("Valquíria");
  const withdraw = allow("financeiro.carta_credito.cria");
  const methods = boss.records(PaymentMethodSchema);
  const { id: formaPagamentoId } = methods.create({ nome: "Boleto 30 dias", tipoPagamento: "BOLETO" });
  const { id, name: nome } = boss.records(PersonSchema).create({ name: "Amiga" });
  // The letter is worth 460 at once, while the boleto named as its payment has brought in nothing
  // yet.
  await post(vendor, "/cartas-credito", { cartaCredito: { pessoa: { id, nome }, valor: 460, formaPagamentoId } });
  withdraw();
  expect(toldOf("Valquíria")).toEqual([expect.stringMatching(/^Valquíria: R\$\s460,00 em devoluções, descontos/)]);
});

it("and so does the service fee of a table that nobody has added before its guests paid, or that was refused unseen", async () => {
  const rosa = hire("Rosa", "cashier");
  const sectors = [{ code: "SALAO", name: "Salão", active: true, startNumber: 1, endNumber: 9 }];
  const consumo = { type: "table", autoApplyServiceFee: true, defaultServiceFeePercent: 10, sectors };
  const configs = boss.records(ConfigSchema);
  const config = configs.get("loja");
  // Tables 1 to 9 ask for a service fee of 10% from here on. The settings from before are put back
  // at the end of the test, because the shop is shared.
  configs.update("loja", { ...config, vendas: { ...config.vendas, consumo } });
  const eat = async (number: number, change?: PedidoJson, semTaxa = false) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const pedido = { consumptionControl: { type: "table", number, semTaxa }, produtos };
    const { id = "" } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido;
    // The bill is asked for before Rosa does anything, so what she changes after this point
    // happens when the guests are about to pay.
    await post(boss, "/mesas/closing", { orderId: id, requested: true });
    const updateMask = { paths: Object.keys(change ?? {}) };
    if (change) await post(rosa, `/pedidos/${id}`, { pedido: change, updateMask }, "PUT");
    // The total is read after her change, since the fee is part of it; with the older one she
    // would pay too little or too much.
    const { valorTotal: valorPago } = boss.records(PedidoSchema).get(id);
    await post(rosa, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  };
  await eat(1, { acrescimoPercentual: 10, acrescimoFixo: false, acrescimoValor: 68.9 });
  expect(toldOf("Rosa")).toEqual([]);
  await eat(2);
  // 10% of 689.00 is 68.90. Paying without the fee, refusing it at the till and a refusal from the
  // opening of the table add this amount one after the other, up to 206.70.
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s68,90")]);
  await eat(3, { consumptionControl: { type: "table", number: 3, semTaxa: true } });
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s137,80")]);
  // Refused before the guests sat down.
  await eat(4, undefined, true);
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s206,70")]);
  // What was sold at the counter has no fee, also on the bill of a table.
  const write = async (more: PedidoJson = {}) => {
    const pedido = { tipo: "ped", produtos: [{ produtoId: "grinder", quantidade: 1 }], ...more };
    return (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido.id;
  };
  const ids = [await write({ consumptionControl: { type: "table", number: 5 } }), await write()];
  const { pedido: whole } = await post<{ pedido: PedidoJson }>(boss, "/pedidos/mescla", { tipo: "ped", ids });
  // Half of the merged bill comes from the counter, so the fee is 68.90 and not 10% of 1,378.00.
  // The sum told of Rosa stays at 206.70 after she receives it.
  expect(whole.acrescimoValor).toBe(68.9);
  await post(rosa, `/pedidos/${whole.id}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago: whole.valorTotal }],
  });
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s206,70")]);
  configs.update("loja", config);
});

it("a Pix that the bank confirms by its charge is typed by nobody, and for a debt it is told", async () => {
  const lina = hire("Lina", "cashier");
  const integration = { gatewayPix: { cobrancaPresencial: true } };
  const method = { nome: "Pix com QR code", tipoPagamento: "PIX", disponivelVenda: true, integration };
  const { id: formaPagamentoId = "" } = boss.records(PaymentMethodSchema).create(method);
  // A sale can't be paid by hand with this method, because the bank's confirmation enters the
  // payment. For a debt the same method is accepted below, and told.
  expect(await outcome(sell(lina, {}, formaPagamentoId))).toMatch("entra sozinho");
  const debt = { tipo: "rec", descricao: "Compra antiga", valor: 50, vencimento: new Date().toISOString() };
  const { contas } = await post<{ contas: ContasJson }>(boss, "/contas", { contas: debt, tipo: "rec" });
  await post(lina, "/contas/add-pagamento", { id: contas.id, pagamento: { formaPagamentoId, valor: 50 } });
  expect(toldOf("Lina")).toEqual([expect.stringMatching("R\\$\\s50,00")]);
  // Nor has the bank been paid for a boleto that nobody has issued.
  const { id: boleto } = boss.records(PaymentMethodSchema).create({ nome: "Boleto", tipoPagamento: "BOLETO" });
  const { contas: other } = await post<{ contas: ContasJson }>(boss, "/contas", { contas: debt, tipo: "rec" });
  await post(lina, "/contas/add-pagamento", { id: other.id, pagamento: { formaPagamentoId: boleto, valor: 50 } });
  // The boleto's 50.00 joins the 50.00 typed as Pix, so the two ways of settling a debt without
  // proof are added up.
  expect(toldOf("Lina").at(-1)).toMatch(/R\$\s100,00/);
});

it("an order of last week's promotion, or at last week's price, that is paid in cash is told as sold for less", async () => {
  const mara = hire("Mara");
  const products = boss.records(ProdutoSchema);
  const rules = boss.records(DescontoSchema);
  const { id: productId = "" } = products.create({ nome: "Vaso", un: "UN", valorUnitario: 100, situacao: "ATIVO" });
  const rule = rules.create({ nome: "Hora feliz", todosOsItens: true, descontoPercentual: 50 });
  const order = async () => {
    const produtos = [{ produtoId: productId, quantidade: 1 }];
    return (await post<{ pedido: PedidoJson }>(mara, "/pedidos", { pedido: { tipo: "ped", produtos } })).pedido;
  };
  const pay = (by: Context, { id, valorTotal: valorPago }: PedidoJson) =>
    post(by, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  // All three are written while the promotion halves the price to 50. One is paid at once, one two
  // hours later and one after a week, to show how long an old price may wait.
  const [atOnce, cheap, late] = [await order(), await order(), await order()];
  // Nor do guests sit at a table without ordering anything.
  const table = {
    consumptionControl: { type: "table", number: 19 },
    produtos: [{ produtoId: productId, quantidade: 1 }],
  };
  const { pedido: empty } = await post<{ pedido: PedidoJson }>(mara, "/pedidos", { pedido: table });
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ["Date"] });
  await post(mara, `/pedidos/${empty.id}/produtos`, { product: table.produtos[0] });
  vi.useRealTimers();
  // From here on the usual price is 100 again, but orders written before keep their 50, as the
  // check on `cheap` shows.
  rules.update(rule.id!, { ...rule, situacao: "SITUACAO_DESCONTO_INATIVO" });
  const usual = await order();
  await pay(mara, atOnce);
  expect([cheap.valorTotal, usual.valorTotal, toldOf("Mara")]).toEqual([50, 100, []]);
  // At the counter nobody waits for hours to pay as little as he did at first.
  vi.useFakeTimers({ now: Date.now() + 2 * 3_600_000, toFake: ["Date"] });
  // `empty` was read before its second item came, so its total is corrected to 2 × 50 = 100. The
  // late order is 50.00 under the price and the table 100.00, together 150.00.
  for (const sale of [late!, { ...empty, valorTotal: 100 }]) await pay(mara, sale);
  vi.useRealTimers();
  expect(toldOf("Mara")).toEqual([expect.stringMatching(/^Mara: R\$\s150,00 em devoluções, descontos/)]);
  products.update(productId, { ...products.get(productId), valorUnitario: 130 });
  vi.useFakeTimers({ now: Date.now() + 7 * 86_400_000, toFake: ["Date"] });
  for (const sale of [cheap, usual]) await pay(shop.as("mara"), sale);
  vi.useRealTimers();
  // With the price at 130, the order at 50 is 80.00 short and the one at 100 is 30.00 short:
  // 110.00. The line from the first day may still stand beside it.
  expect(toldOf("Mara")).toContainEqual(expect.stringMatching(/^Mara: R\$\s110,00 em devoluções, descontos/));
});

it("who sells to new customers far more often than colleagues do is told of, since anybody is new by another number", async () => {
  const pix = { nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(pix);
  const first = { nome: "Primeira compra", somentePrimeiraCompra: true, descontoPercentual: 30, todosOsItens: true };
  const rule = boss.records(DescontoSchema).create({ ...first, situacao: "SITUACAO_DESCONTO_ATIVO" });
  const buy = (by: Context, cpfCnpj: string) =>
    sell(by, { pessoa: { nome: "Cliente novo", cpfCnpj, avulso: true } }, formaPagamentoId);
  const [wanda, xavier] = [hire("Wanda"), hire("Xavier")];
  for (const cpf of ["52998224725", "11144477735"]) await buy(wanda, cpf);
  expect(toldOf("Wanda")).toEqual([]);
  await buy(wanda, "15350946056");
  // 30% of 689.00 is 206.70. Two first purchases in a day pass, and with the third only one
  // discount is told, not the sum of the three.
  expect(toldOf("Wanda")).toEqual(["Wanda: R$ 206,70 em devoluções, descontos e retiradas hoje"]);
  // His are no larger a part of his sales than usual.
  await sell(xavier, { produtos: [{ produtoId: "grinder", quantidade: 20 }] }, formaPagamentoId);
  for (const cpf of ["39053344705", "16899535009", "86288366757"]) await buy(xavier, cpf);
  expect(toldOf("Xavier")).toEqual([]);
  boss.records(DescontoSchema).remove(rule.id!);
});

it("whose sales bring far more cashback than usual is told of, though each customer buys seldom", async () => {
  const configs = boss.records(ConfigSchema);
  // The settings may be left from an earlier test or not exist yet; either way the test works with
  // 5% and puts `known` back afterwards.
  const known = configs.find("loja") ?? configs.create({ nome: "Loja" }, "loja");
  configs.update("loja", { ...known, financeiro: { ...known.financeiro, cashbackPercentual: 5 } });
  const [ugo, vito, ximena] = [hire("Ugo"), hire("Vito"), hire("Ximena")];
  const friends = ["Um", "Dois", "Três"].map((name) => boss.records(PersonSchema).create({ name }).id);
  // Whoever receives a colleague's sale may put a friend into it.
  for (const id of friends) {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(ugo, "/pedidos", { pedido: { produtos } });
    const change = { pedido: { pessoa: { id } }, updateMask: { paths: ["pessoa"] } };
    // Ugo wrote the sale without a customer, and Ximena adds one before she receives the money.
    // The cashback is put down to her, not to him.
    await post(ximena, `/pedidos/${pedido.id}`, change, "PUT");
    const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
    await post(ximena, `/pedidos/${pedido.id}/payments`, { payments });
  }
  // Thirty grinders without a customer give Vito large sales and no cashback, so the one purchase
  // of a friend below is a trifle beside them.
  await sell(vito, { produtos: [{ produtoId: "grinder", quantidade: 30 }] });
  await sell(vito, { pessoa: { id: friends[0] } });
  const told = [cashbackOfWeek(boss, note), cashbackOfWeek(boss, note)];
  configs.update("loja", known);
  // What goes on is told once.
  expect(told).toEqual([expect.stringMatching(/^(?!.*(Ugo|Vito)).* Ximena R\$\s103,35$/), ""]);
});
