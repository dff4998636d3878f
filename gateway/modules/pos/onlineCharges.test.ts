/*
 * Drives online charges of a shop from end to end: an order is made, a checkout call turns it into
 * a charge, a call in the role of bank or card gateway settles it, and the order is read again to
 * see what was booked. All tests share one shop and its records, and they run in order. Some tests
 * change the "card" method or add a "loja" config, so a later test starts from what the earlier
 * ones left. Most sales are one bottle at 100, which keeps the expected sums easy to follow.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

/**
 * Set once in beforeAll and shared by all tests, so orders, charges and cash entries pile up.
 * Tests therefore look at their own order or at a difference, not at totals of the whole shop.
 */
let shop: TestCompanies;
let ana: Context;
/**
 * Serves both as the stored person and as the customer sent with each order. The e-mail address is
 * needed again where the refund mails are counted.
 */
const pessoa = { id: "rita", nome: "Rita Prado", cpfCnpj: "52998224725", email: "rita@cliente.example" };

// The fixed ids "vinho", "boleto" and "card" are how the tests name these records later, so
// renaming one here breaks the calls below.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana.records(ProdutoSchema).create({ nome: "Vinho", un: "UN", valorUnitario: 100, situacao: "ATIVO" }, "vinho");
  ana.records(PersonSchema).create({ name: pessoa.nome, cpfCnpj: pessoa.cpfCnpj }, pessoa.id);
  const methods = ana.records(PaymentMethodSchema);
  // The discount of 5 percent is behind most expected numbers: a sale of 100 is charged at 95.
  methods.create(
    {
      nome: "Boleto",
      tipoPagamento: "BOLETO",
      lancarContasReceber: true,
      naoMovimentaCaixa: true,
      parcelas: [{ numeroParcela: 1, dias: 30 }],
      descontoPercentual: 5,
    },
    "boleto",
  );
  // Three instalments, due after 30, 60 and 90 days. Their number is the limit that a later test
  // runs into when it asks for four.
  methods.create(
    {
      nome: "Crédito",
      tipoPagamento: "CARTAO CREDITO",
      parcelas: [1, 2, 3].map((numeroParcela) => ({ numeroParcela, dias: 30 * numeroParcela })),
    },
    "card",
  );
});
afterAll(() => shop.close());

/**
 * Calls the gateway as the admin. The answer type is only asserted, not checked at run time; the
 * default one fits the checkout calls, and others name their own.
 */
const call = <Answer = { status: string; message?: string; url: string; transactionId: string }>(
  method: string,
  path: string,
  body: object = {},
) => shop.call<Answer>(ana, method, path, body);
/**
 * Makes an order in two requests, since the product line is added to an order that already has an
 * id. The line id is built from the order id, which leaves "-2" free for a test that adds a second
 * bottle.
 */
async function sale(customer: object = pessoa): Promise<string> {
  const { id = "" } = (
    await call<{ pedido: PedidoJson }>("POST", "/pedidos", { pedido: { tipo: "ped", pessoa: customer } })
  ).pedido;
  await call("POST", `/pedidos/${id}/produtos`, {
    productId: `${id}-1`,
    product: { produtoId: "vinho", quantidade: 1 },
  });
  return id;
}
/**
 * Fetches the order anew on each call, because payments change it on the server and an object read
 * earlier would be stale.
 */
const read = async (id: string) => (await call<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)).pedido;
const chargesOf = async (id: string) =>
  (await call<{ transactionList: TransactionJson[] }>("GET", `/checkout/documento/${id}`)).transactionList;
/**
 * The base address is there because URL throws on a relative address without one. The key in "c"
 * is what the public payment page is called with, in place of the charge's id.
 */
const keyOf = (url: string) => new URL(url, "http://x").searchParams.get("c");

it("makes one boleto for what is owed, and books it once as money that came in", async () => {
  // A customer without a tax number gets no boleto. As used here, outcome gives "done" for a call
  // that succeeds and the text of the error for one that fails, so both can be compared as
  // strings.
  expect(
    await outcome(sale({}).then((id) => call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId: id }))),
  ).toMatch("CPF ou CNPJ");
  const originId = await sale();
  const [first, second] = [
    await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId }),
    await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId }),
  ];
  // Asking twice for an unchanged order must give the same boleto, or the customer could hold two
  // that are both payable.
  expect(second.url).toBe(first.url);
  // Taken before the payment, so that only the difference counts and other cash entries do not
  // matter.
  const before = ana.records(MovimentoCaixaSchema).sum("valor");
  const [charge] = await chargesOf(originId);
  // 5 percent of 100 is 5, so the charge asks for 95 and keeps the discount beside it.
  expect([charge!.value, charge!.descontoValor]).toEqual([95, 5]);
  await call("POST", "/public/banco-pix", { id: charge!.id, action: "pay" });
  // The discount reaches the order only with the payment: its total is now 95, with one payment
  // and one online charge marked as paid.
  const { situacao, valorTotal, pagamentos, transactionsOnline } = await read(originId);
  expect([situacao, valorTotal, pagamentos?.length, transactionsOnline?.links?.map(({ status }) => status)]).toEqual([
    "FECHADO",
    95,
    1,
    ["PAGO"],
  ]);
  // The money is booked once, as 95. No receivable stays pending, although the method has
  // lancarContasReceber set, because the boleto is already paid.
  expect([
    ana.records(MovimentoCaixaSchema).sum("valor") - before,
    ana.records(ContasSchema).count({ match: { situacao: "PENDENTE" } }),
  ]).toEqual([95, 0]);
  // No cashier has it in his drawer.
  expect(
    ana.records(MovimentoCaixaSchema).first({ match: { sourceKey: `PEDIDO:${charge!.id}` } })?.turnoId,
  ).toBeFalsy();
  // A changed sale makes another boleto, and the old one can no longer be paid.
  const other = await sale();
  // The first boleto is for 95. The second bottle raises the order to 200, so the next one asks
  // for 200 less 10, which is 190.
  await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId: other });
  await call("POST", `/pedidos/${other}/produtos`, {
    productId: `${other}-2`,
    product: { produtoId: "vinho", quantidade: 1 },
  });
  await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId: other });
  // Sorting turns each pair into text, so the canceled charge comes before the pending one
  // whatever order the server lists them in.
  expect((await chargesOf(other)).map(({ status, value }) => [status, value]).sort()).toEqual([
    ["TRANSACTION_STATUS_CANCELED", 95],
    ["TRANSACTION_STATUS_PENDING", 190],
  ]);
});

it("asks each table for its service fee from afar too, unless the guests have refused it, also where bills are joined", async () => {
  // A fee of 10 percent that applies by itself. The table numbers used below, 1 to 8, all stay
  // within the sector's end number.
  const consumo = {
    autoApplyServiceFee: true,
    defaultServiceFeePercent: 10,
    sectors: [{ code: "A", active: true, endNumber: 9 }],
  };
  ana.records(ConfigSchema).create({ nome: "Loja", vendas: { consumo } }, "loja");
  // Seats a sale at a table. The update mask names only the consumption control, so the rest of
  // the order is left as it was; semTaxa stands for guests who refuse the fee.
  const eat = async (number: number, semTaxa = false) => {
    const id = await sale();
    const updateMask = { paths: ["consumption_control"] };
    await call("PUT", `/pedidos/${id}`, { id, pedido: { consumptionControl: { number, semTaxa } }, updateMask });
    return id;
  };
  // Gives the order's total beside the amount of its boleto. The total still lacks the method's
  // discount, as nothing has been paid yet.
  const asked = async (id: string) => {
    await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId: id });
    return [(await read(id)).valorTotal, (await chargesOf(id))[0]!.value];
  };
  const join = async (...ids: string[]) =>
    (await call<{ pedido: PedidoJson }>("POST", "/pedidos/mescla", { tipo: "ped", ids })).pedido.id!;
  // The fee is worked out for each bill before joining. One table gives 100 plus 10, and less 5
  // percent that is 104.5. A plain sale joined with a table gives 100 + 110 = 210, not 220. Three
  // tables of which one refused give 110 + 100 + 110 = 320, charged at 304.
  expect([
    await asked(await eat(4)),
    await asked(await eat(3, true)),
    // The nights of a hotel have no fee.
    await asked(await join(await sale(), await eat(5))),
    await asked(await join(await eat(6), await eat(7, true), await eat(8))),
    await asked(await join(await eat(1), await eat(2))),
  ]).toEqual([
    [110, 104.5],
    [100, 95],
    [210, 199.5],
    [320, 304],
    [220, 209],
  ]);
  // The config must go, or the service fee would still be set up for the tests that follow.
  ana.records(ConfigSchema).remove("loja");
});

it("takes the money of a boleto on the next business day", async () => {
  // Only Date is faked. Timers keep running, so the awaited calls can still finish while the
  // calendar stands still.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-02-17T15:00:00Z") });
  // Both boletos are made on the same Wednesday and so fall due on the same day, which makes the
  // day of payment the only difference between them.
  const [paid, late] = [await sale(), await sale()];
  for (const originId of [paid, late]) await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId });
  const pay = async (id: string) =>
    outcome(call("POST", "/public/banco-pix", { id: (await chargesOf(id))[0]!.id, action: "pay" }));
  // Due on Saturday.
  vi.setSystemTime(new Date("2027-02-22T15:00:00Z"));
  // Monday the 22nd is the first business day after that Saturday, so the payment still counts.
  expect([await pay(paid), (await read(paid)).situacao]).toEqual(["done", "FECHADO"]);
  vi.setSystemTime(new Date("2027-02-23T15:00:00Z"));
  // On Tuesday the 23rd the boleto is closed: the bank's payment is turned away and the order
  // stays unpaid.
  expect([await pay(late), (await read(late)).situacao]).toEqual([
    expect.stringContaining("não está mais aberta"),
    "PENDENTE",
  ]);
  // Gives the real clock back to the next tests, which would otherwise run in February 2027.
  vi.useRealTimers();
});

it("makes the boleto of a contract's month due with the month itself, also if it is made early or on the day before", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-02-01T15:00:00Z") });
  // A monthly contract that starts on the 1st and has its month due on the 10th. The two spreads
  // only group the fields; the result is one flat object.
  const contract = {
    ...{ type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
    ...{ startDate: "2027-02-01T03:00:00Z", dueDate: "2027-02-10T03:00:00Z" },
  };
  const servicos = [{ servicoNome: "Aulas", quantidade: 1, valorUnitario: 420 }];
  // Makes the contract and its boleto on the given day and returns the due date without its time.
  // The day also serves as the contract's number, which tells the contracts apart.
  const dueOn = async (day: string) => {
    vi.setSystemTime(new Date(`${day}T15:00:00Z`));
    const pedido = { tipo: "TIPO_CONTRACT", pessoa, servicos, contract: { ...contract, number: day } };
    const { id: originId = "" } = (await call<{ pedido: PedidoJson }>("POST", "/pedidos", { pedido })).pedido;
    await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId });
    return (await chargesOf(originId))[0]!.dueDate!.slice(0, 10);
  };
  // Made nine days ahead or one day ahead, the boleto is due on the 10th both times. The usual
  // days a method grants must not push it past the contract's own date.
  expect([await dueOn("2027-02-01"), await dueOn("2027-02-09")]).toEqual(["2027-02-10", "2027-02-10"]);
  // Whoever is late has some days to pay the new one.
  expect((await dueOn("2027-02-15")) > "2027-02-15").toBe(true);
  vi.useRealTimers();
});

it("takes no money for a document that was deleted", async () => {
  const originId = await sale();
  const { url } = await call("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId });
  // The charge is looked up while the order still exists, because its id is needed for the payment
  // that arrives after the deletion.
  const [charge] = await chargesOf(originId);
  await call("DELETE", `/pedidos/${originId}`);
  expect(await outcome(call("POST", "/public/banco-pix", { id: charge!.id, action: "pay" }))).toContain(
    "não está mais aberta",
  );
  // The public link still answers after the deletion and tells the payer that the charge is
  // closed, instead of failing.
  expect(await call("GET", `/public/gateway/cobranca/${keyOf(url)}`)).toMatchObject({ situacao: "ENCERRADA" });
});

it("keeps the money of a discount whose giver has lost his right to it before the customer pays", async () => {
  const settings = ana.records(ConfigSchema);
  // Sets a discount limit of 5, which Gil's discount of 40 goes well beyond; his group's
  // permission for order discounts is what matters here.
  settings.create({ nome: "Loja", vendas: { descontoMaximo: 5 } }, "loja");
  const keys = [
    "vendas.pedido.cria",
    "vendas.pedido.altera",
    "vendas.pedido.consulta",
    "vendas.pedido.desconto_pedido",
  ];
  // Permissions hang on the group and not on the user, so emptying the group later takes Gil's
  // rights away without touching his account.
  const groups = ana.records(UserGroupSchema);
  const group = groups.create({ name: "Gerência", permissions: Object.fromEntries(keys.map((key) => [key, {}])) });
  const orgs = { loja: { ...memberOf("loja", "sales"), groupId: group.id } };
  shop.system.users.create({ name: "Gil", email: "gil@x.example", username: "gil", defaultOrgId: "loja", orgs }, "gil");
  const originId = await sale();
  const byGil = (method: string, path: string, body: object) => shop.call(shop.as("gil"), method, path, body);
  const updateMask = { paths: ["desconto_valor"] };
  // The discount and the boleto are both made by Gil while he still has the right to it.
  await byGil("PUT", `/pedidos/${originId}`, { id: originId, pedido: { descontoValor: 40 }, updateMask });
  await byGil("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId });
  // The order of steps is the point: the right goes after the boleto was made and before it is
  // paid. The payment must not check the discount again against today's permissions.
  groups.update(group.id!, { ...group, permissions: {} });
  await call("POST", "/public/banco-pix", { id: (await chargesOf(originId))[0]!.id, action: "pay" });
  // 100 less Gil's 40 is 60, and the method's 5 percent takes off another 3, which leaves 57. Had
  // his discount been dropped, the total would be 95.
  expect(await read(originId)).toMatchObject({ situacao: "FECHADO", valorTotal: 57 });
  settings.remove("loja");
});

it("charges a card once, though the answer was lost and the customer tries again", async () => {
  const originId = await sale();
  // The method has three instalments, so four are refused before any charge is made.
  expect(
    await outcome(call("POST", "/checkout/card", { paymentMethodId: "card", originId, cardData: { installments: 4 } })),
  ).toMatch("até 3 parcelas");
  const { url, transactionId } = await call("POST", "/checkout/card", {
    paymentMethodId: "card",
    originId,
    cardData: { installments: 2 },
  });
  // Pays as the customer does on the public page, with the key from the link. The last four digits
  // decide how the simulated gateway answers.
  const pay = (lastFourDigits: string) =>
    call<{ paga?: boolean; aviso?: string }>("POST", "/public/gateway/cartao", {
      key: keyOf(url),
      holderName: "RITA",
      lastFourDigits,
      expMonth: 12,
      expYear: 2099,
    });
  // A card refused for lack of funds leaves the charge open, so the same key can be used again
  // with another card.
  expect(await pay("0051")).toMatchObject({ aviso: "Saldo ou limite insuficiente" });
  // From here the gateway gives no answer. The charge may have gone through, so the customer is
  // warned not to pay again.
  switchCounterpart(ana.store, "gateway-cartoes", { mode: "silent", seconds: 0 });
  expect((await pay("1111")).aviso).toMatch("Não pague de novo");
  // While the outcome is unknown, a new charge for the same order is refused too, as it could take
  // the money twice.
  expect(
    await outcome(call("POST", "/checkout/card", { paymentMethodId: "card", originId, cardData: { installments: 1 } })),
  ).toMatch("COBRANCA_SEM_RESPOSTA");
  switchCounterpart(ana.store, "gateway-cartoes", { mode: "ok" });
  // Once the gateway answers again, the sync learns that the silent attempt had been authorized
  // after all, and the order is settled from that.
  expect((await call("POST", `/transactions/${transactionId}/sync`)).status).toBe("TRANSACTION_STATUS_AUTHORIZED");
  expect(await outcome(pay("2222"))).toMatch("não está mais aberta");
  // Exactly one payment may be listed, since toMatchObject also compares the length of arrays. It
  // has the full 100, as the card method gives no discount, and the two instalments first asked
  // for.
  expect(await read(originId)).toMatchObject({
    situacao: "FECHADO",
    pagamentos: [{ id: transactionId, valorPago: 100, numeroParcelas: 2 }],
  });
});

it("asks the gateway about a charge when a notice names it, and believes no notice", async () => {
  const originId = await sale();
  const { url, transactionId: id } = await call("POST", "/checkout/card", { paymentMethodId: "card", originId });
  // A notice carries its details as JSON inside a string. Anyone could send one that says PAID, so
  // it may only prompt a question to the gateway.
  const notify = () =>
    call("POST", "/public/gateways/cielo", { orgId: "loja", notificationDetails: `{"id":"${id}","status":"PAID"}` });
  // Nobody has paid yet, so the notice must leave the order pending whatever status it claims.
  await notify();
  expect((await read(originId)).situacao).toBe("PENDENTE");
  switchCounterpart(ana.store, "gateway-cartoes", { mode: "silent", seconds: 0 });
  await call("POST", "/public/gateway/cartao", {
    key: keyOf(url),
    holderName: "RITA",
    lastFourDigits: "1111",
    expMonth: 12,
    expYear: 2099,
  });
  // The notice is acknowledged even while the gateway is silent and the charge cannot be looked
  // up.
  expect(await notify()).toMatchObject({ status: "RECEBIDO" });
  switchCounterpart(ana.store, "gateway-cartoes", { mode: "ok" });
  // Two more notices for the same charge, now that the gateway answers. The single payment
  // expected below shows that repeats book nothing twice.
  await notify();
  await notify();
  expect(await read(originId)).toMatchObject({ situacao: "FECHADO", pagamentos: [{ id, valorPago: 100 }] });
});

it("asks the risk analysis before a card is charged, and a person where the method says so", async () => {
  const methods = ana.records(PaymentMethodSchema);
  // The sale of 100 is above the 50 from which the risk analysis applies. It is below the 1000 of
  // the manual review, yet still ends up there, because requiredAfterAntifraud is set.
  methods.update("card", {
    ...methods.get("card"),
    antifraudPolicy: { enabled: true, criteria: { minAmount: 50, requireDeviceId: true } },
    manualReviewPolicy: { enabled: true, minAmount: 1000, requiredAfterAntifraud: true },
  });
  const originId = await sale();
  const { url, transactionId } = await call("POST", "/checkout/card", { paymentMethodId: "card", originId });
  const pay = (lastFourDigits: string, deviceId = "a1") =>
    call<{ aviso?: string }>("POST", "/public/gateway/cartao", {
      key: keyOf(url),
      holderName: "RITA",
      lastFourDigits,
      expMonth: 12,
      expYear: 2099,
      deviceId,
    }).then(({ aviso }) => aviso);
  // The first try lacks the device that the method requires, and the second is refused by the risk
  // analysis. Neither closes the charge, so a third try with another card goes through.
  expect([await pay("1111", ""), await pay("0066")]).toEqual([
    "O aparelho de quem paga não foi identificado",
    "Recusado pela análise de risco",
  ]);
  await pay("1111");
  // Held for review, the charge counts as paid while the order does not: only the approval books
  // the payment and closes the order.
  expect([(await read(originId)).situacao, (await chargesOf(originId))[0]!.paid]).toEqual(["PENDENTE", true]);
  await call("POST", `/transactions/${transactionId}/review/approve`, { reason: "Cliente conhecida" });
  expect((await read(originId)).situacao).toBe("FECHADO");
  // What is not held back counts at once, and is given back if the review ends badly.
  methods.update("card", {
    ...methods.get("card"),
    manualReviewPolicy: { enabled: true, holdPaymentWhilePending: false },
  });
  const other = await sale();
  // With the card data in the checkout call itself, the card is charged at once and no payment
  // page is involved.
  const next = await call("POST", "/checkout/card", {
    paymentMethodId: "card",
    originId: other,
    cardData: { token: "t", lastFourDigits: "1111", expMonth: 12, expYear: 2099, deviceId: "a1" },
  });
  expect([next.status, (await read(other)).situacao]).toEqual(["TRANSACTION_STATUS_AUTHORIZED", "FECHADO"]);
  // A card that the company types in is looked at as well, unless the method leaves that to the page of payment.
  const typed = async () =>
    (
      await call("POST", "/checkout/card", {
        paymentMethodId: "card",
        originId: await sale(),
        cardData: { token: "t", lastFourDigits: "0066", expMonth: 12, expYear: 2099, deviceId: "a1" },
      })
    ).status;
  // Replaces the whole antifraud policy, so the minimum amount and the required device set earlier
  // no longer apply.
  const policy = (checkoutOnly: boolean) =>
    methods.update("card", { ...methods.get("card"), antifraudPolicy: { enabled: true, criteria: { checkoutOnly } } });
  policy(false);
  // The same card, 0066, is refused when the analysis covers all charges and authorized when it is
  // limited to the payment page.
  expect(await typed()).toBe("TRANSACTION_STATUS_REFUSED");
  policy(true);
  expect(await typed()).toBe("TRANSACTION_STATUS_AUTHORIZED");
  // This charge had already closed its order. Rejecting it afterwards has to undo both: the order
  // is open again and the money is returned.
  await call("POST", `/transactions/${next.transactionId}/review/reject`, { reason: "Cartão roubado" });
  expect([(await read(other)).situacao, (await chargesOf(other))[0]!.status]).toEqual([
    "PENDENTE",
    "TRANSACTION_STATUS_REFUNDED",
  ]);
});

it("sends the link by e-mail when nothing else is said, and prints what was charged", async () => {
  const methods = ana.records(PaymentMethodSchema);
  // Puts the hold back that the test before had switched off, so that the charge here is paid but
  // still under review.
  methods.update("card", {
    ...methods.get("card"),
    manualReviewPolicy: { enabled: true, holdPaymentWhilePending: true },
  });
  const originId = await sale();
  const { url, transactionId } = await call("POST", "/checkout/card", { paymentMethodId: "card", originId });
  // No channel is given, and the history must show that e-mail was used.
  await call("POST", "/pedidos/send-payment-link", { ids: [originId], email: "rita@exemplo.com" });
  expect((await read(originId)).billing?.history).toMatchObject([
    { channel: "email", destination: "rita@exemplo.com" },
  ]);
  // The payer has paid, also while somebody still reviews it.
  expect(
    await call("POST", "/public/gateway/cartao", {
      key: keyOf(url),
      holderName: "RITA",
      lastFourDigits: "1111",
      expMonth: 12,
      expYear: 2099,
      deviceId: "a1",
    }),
  ).toMatchObject({ paga: true });
  // The same charge is named twice, by its own id and through its order, but must be printed once.
  const { receipts } = await call<{ receipts: { lines: { label: string; value: string }[] }[] }>(
    "POST",
    "/transactions/print",
    { ids: [transactionId], originIds: [originId] },
  );
  expect(receipts).toHaveLength(1);
  expect(receipts[0]!.lines).toContainEqual({ label: "Situação", value: "Aguardando" });
  // Page 2 with a limit of 1 would be empty for a single charge. The report still lists it, so it
  // covers all that the filter finds and not one page of it.
  const { response } = await call<{ response: { data: string } }>("POST", "/transactions/report", {
    listRequest: { filter: { conditions: [{ fieldName: "originId", value: originId }], limit: 1, page: 2 } },
  });
  expect(JSON.parse(response.data).data).toMatchObject([{ id: transactionId }]);
});

it("takes what was charged for what it was charged, whatever has become of the method and its account since", async () => {
  const methods = ana.records(PaymentMethodSchema);
  const gatewayPix = { chavePix: "12345678000195" };
  const pix = { nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5, integration: { gatewayPix } };
  // Each change happens between the charge and its payment: discount dropped, discount raised, a
  // minimum sale above this one, an account that does not exist, and the method removed.
  const changes: ((id: string) => unknown)[] = [
    (id) => methods.update(id, { ...methods.get(id), descontoPercentual: 0 }),
    (id) => methods.update(id, { ...methods.get(id), descontoPercentual: 10 }),
    (id) => methods.update(id, { ...methods.get(id), valorVendaMaiorQue: 1000 }),
    (id) => methods.update(id, { ...methods.get(id), caixaId: "gone", caixaNome: "Banco" }),
    (id) => methods.remove(id),
  ];
  for (const change of changes) {
    // Each round needs a method of its own, since the changes would add up and the last one
    // removes it.
    const { id = "" } = methods.create(pix);
    const originId = await sale();
    // The value is what the customer was shown: 100 less 5 percent. It must hold even if the
    // method would now ask for 100 or 90.
    const charge = await call("POST", "/checkout/pix", { paymentMethodId: id, originId, value: 95 });
    change(id);
    await call("POST", "/public/banco-pix", { id: charge.transactionId, action: "pay" });
    expect((await chargesOf(originId))[0]!.transactionReturn ?? "").toBe("");
    expect(await read(originId)).toMatchObject({
      situacao: "FECHADO",
      descontoValor: 5,
      pagamentos: [{ valorPago: 95 }],
    });
  }
});

it("gives back what was paid and waits for a review, whatever ends its charge", async () => {
  const integration = { gatewayPix: { chavePix: "12345678000195" } };
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Pix", tipoPagamento: "PIX", integration, manualReviewPolicy: { enabled: true } }, "held");
  // Four ways to end a charge that is paid but not yet approved: cancel the charge, cancel the
  // order, settle the order by another method (95 after the boleto's discount), or reject the
  // review.
  const ways: ((charge: string, order: string) => Promise<unknown>)[] = [
    (charge) => call("POST", `/transactions/${charge}/cancel`, { reason: "Desistiu" }),
    (_, order) => call("POST", `/pedidos/${order}/cancel`, { reason: "Desistiu" }),
    (_, order) =>
      call("POST", `/pedidos/${order}/payments`, { payments: [{ formaPagamentoId: "boleto", valorPago: 95 }] }),
    (charge) => call("POST", `/transactions/${charge}/review/reject`, { reason: "Dados não conferem" }),
  ];
  // Counts the mails that tell the customer of a refund. The count runs on through the loop, so
  // round by round it must be 1, 2, 3 and 4.
  const told = () => mailsTo(ana.store, pessoa.email).filter(({ text }) => text.includes("é devolvido")).length;
  for (const [index, end] of ways.entries()) {
    const originId = await sale();
    const { transactionId } = await call("POST", "/checkout/pix", { paymentMethodId: "held", originId, value: 100 });
    await call("POST", "/public/banco-pix", { id: transactionId, action: "pay" });
    // Whoever only leaves the code on the screen takes nothing back.
    expect(await call("POST", `/checkout/pix/${transactionId}/cancel`, {})).toMatchObject({
      message: "Pago, em análise",
    });
    await end(transactionId, originId);
    expect([(await chargesOf(originId))[0]!.status, told()]).toEqual(["TRANSACTION_STATUS_REFUNDED", index + 1]);
    // An approval that comes too late must not revive a refunded charge. Which of the two messages
    // appears depends on how the charge was ended.
    expect(await outcome(call("POST", `/transactions/${transactionId}/review/approve`, { reason: "Cliente" }))).toMatch(
      /já foi encerrada|não aguarda/,
    );
  }
  // Joined with another order of the customer, his order is still paid.
  const ids = [await sale(), await sale()];
  const { transactionId } = await call("POST", "/checkout/pix", {
    paymentMethodId: "held",
    originId: ids[0],
    value: 100,
  });
  await call("POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  // The orders are joined while the payment for the first still waits for its review, so the
  // approval has to find the joined order.
  const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos/mescla", { tipo: "ped", ids });
  await call("POST", `/transactions/${transactionId}/review/approve`, { reason: "Cliente" });
  // Two orders of 100 make 200. The approved 100 counts towards them, and 100 is still owed.
  expect((await read(pedido.id!)).divida).toBe(100);
});
