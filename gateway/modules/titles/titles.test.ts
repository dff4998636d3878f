/*
 * Runs the work on titles through the real routes and daily rules of a sample company: payments,
 * merges, invoices, imports, payment links, recurring accounts and mails. Most requests go through
 * `send`, as the administrator unless another user is given. The tests share one store that is not
 * reset in between, so they run in their written order, and each finds its own titles by a person,
 * a description or ids. Money is checked as a difference in the balance before and after, as
 * earlier payments remain in it. The last test then checks the books that the others have left
 * behind.
 */
import "../../core/zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { AlteracaoConjuntaResponseJson, ImportResponseJson } from "#schema/contas/operations_pb.js";
import type { DashboardResponseJson } from "#schema/contas/summaries_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { canCarryBoleto } from "../../../src/modules/titles/shared/kinds.ts";
import { owedLater } from "../../../src/modules/titles/shared/principal.ts";
import { addDays, addMonths } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { collect } from "../../core/collect.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { addExamples, removeExamples } from "../../core/samples/examples.ts";
import { makeTestCompanies, outcome } from "../../core/testCompanies.ts";
import { continueRecurring, nextDue, renewDebts, settleAutomatically, tellDue } from "./daily.rules.ts";
import { closeAgreements } from "./agreements.rules.ts";
import { keyIn } from "./checkout.ts";
import { lastPeriod, sendConsumption } from "./consumption.rules.ts";
import { receiptData } from "./receipts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { createOrder } from "../orders/shared/orders.ts";
import { debtOn } from "./shared/debt.ts";
import { keepTitle, lowerPayable, makeTitles, titles } from "./shared/titles.ts";

// What a call does is known once the rules are there.
await collect("rules");
/**
 * Imported with await after the rules have been collected; a static import would be loaded before
 * any line of this module runs.
 */
const { findRoute } = await import("../../core/routes.ts");
/**
 * Gives one company and the helpers around its store. `store` is needed for what happens outside a
 * login, such as public pages, mails and the counterparts, and `system` to create users.
 */
const { as, call, store, system, close } = makeTestCompanies(
  [{ id: "loja", name: "Loja", cpfCnpj: "11222333000181" }],
  findRoute,
);
afterAll(close);
const admin = as("loja.admin");
/**
 * Sends a request as the administrator and by POST unless told otherwise. The type parameter only
 * names the expected answer, nothing checks it.
 */
const send = <T = { contas: ContasJson }>(path: string, body: object, context = admin, verb = "POST") =>
  call<T>(context, verb, path, body);
/**
 * The method that most payments here use. Up to the test about examples it is the only one this
 * file creates, and that test compares the whole list of methods.
 */
const cash = admin.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" });
/**
 * Without an address the person gets no contact at all, which the tests about mails use for a
 * customer who can't be reached.
 */
const newPerson = (name: string, email = "") =>
  admin.records(PersonSchema).create({ name, contacts: email ? [{ id: "1", email }] : [] });

/**
 * Creates a title through the route, so its checks apply. By default it is a receivable of 100
 * that is due today, and many sums below count on these values; `members` replaces any of them.
 */
const create = async (members: ContasJson = {}, tipo = "rec"): Promise<ContasJson> =>
  (
    await send("/contas", {
      tipo,
      contas: { descricao: "Venda a prazo", valor: 100, vencimento: startOf(today()), ...members },
    })
  ).contas;
/**
 * Adds up the balances of all accounts in the list, whichever of the two paths the routes offer.
 * The sum is a floating number, so most tests compare it with toBeCloseTo.
 */
const balance = async () =>
  (
    await send<{ caixaList: CaixaJson[] }>(findRoute("POST", "/caixas/list") ? "/caixas/list" : "/caixa/list", {})
  ).caixaList.reduce((sum, { saldo }) => sum + Number(saldo ?? 0), 0);
const reread = async (id?: string) => (await send(`/contas/${id}`, {}, admin, "GET")).contas;

it("divides the total into instalments: odd cents first, months counted from the first", async () => {
  // 1000.00 in three parts is 333.33 each with one cent over, which goes to the first. The third
  // date is two months after 31 January, so it is 31 March again and not the 28th, as it would be
  // if counted from the second.
  await create({ descricao: "Móveis da loja", valor: 1000, parcelas: 3, vencimento: startOf("2027-01-31") }, "pag");
  // The search is written in lower case and must find the capitalised description.
  const { contasList } = await send<{ contasList: ContasJson[] }>("/contas/list", { tipo: "pag", descricao: "móveis" });
  expect(contasList.map(({ valor, vencimento, parcela }) => [valor, dayOf(vencimento!), parcela])).toEqual([
    [333.34, "2027-01-31", "1/3"],
    [333.33, "2027-02-28", "2/3"],
    [333.33, "2027-03-31", "3/3"],
  ]);
});

it("whoever switches off a colleague who has left hears that his wage goes on", async () => {
  const person = newPerson("Zeca Melo");
  // A monthly wage without an end. The second title of the same person doesn't recur, so the
  // message must not name it.
  const wage = { pessoaId: person.id, valor: 1600, periodicidade: "MENSAL", periodicidadeIndeterminada: true } as const;
  const { numero } = await create({ descricao: "Salário do Zeca", ...wage }, "pag");
  await create({ descricao: "Rescisão do Zeca", pessoaId: person.id }, "pag");
  // Saves the person twice as inactive. The second time he was inactive already, and the test
  // below still expects a single message.
  for (const obs of ["", "Saiu em março"])
    await send(
      "/pessoas",
      { id: person.id, person: { ...person, obs, status: "PERSON_STATUS_INACTIVE" } },
      admin,
      "PUT",
    );
  const told = inboxOf(admin, "loja.admin").filter(({ title }) => title?.includes("Zeca Melo está inativo"));
  expect(told.map(({ body }) => body)).toEqual([expect.stringContaining(`conta nº ${numero} e as seguintes`)]);
});

it("an old debt counts on the day of its sale, and in no income statement since", async () => {
  const result = async () => {
    // Both limits are today, so the report covers this one day and shows at once whether a title
    // has been counted in it.
    const conditions = ["GTE", "LTE"].map((operator) => ({ fieldName: "periodo", operator, value: today() }));
    const report = { reportType: "REPORT_TYPE_DRE", filter: { conditions } };
    return (await send<{ dre: { result?: number } }>("/financial/report", report)).dre.result ?? 0;
  };
  const before = await result();
  const sold = addDays(today(), -40);
  const title = await create({ descricao: "Caderno de fiado", parcelas: 2, createdAt: startOf(sold) });
  await create({ descricao: "Vencida antes", vencimento: startOf(sold) });
  // Neither title may change today's result: the first says when the sale was made, the second has
  // merely a due date 40 days back.
  expect([dayOf(title.createdAt!), await result()]).toEqual([sold, before]);
  await create({ descricao: "Venda de hoje" });
  expect(await result()).toBe(before + 100);
  // A sale can lie in the past but not in the future: tomorrow is refused.
  expect(await outcome(create({ createdAt: startOf(addDays(today(), 1)) }))).toContain("no futuro");
});

it("names the person of whom a program outside has sent the id alone", async () => {
  const { id } = newPerson("Ester Lopes");
  expect(await create({ pessoaId: id })).toMatchObject({ pessoaId: id, pessoaNome: "Ester Lopes" });
});

it("keeps no example for having begun a rent that goes on, and leaves a company that tried cash alone every usual way to be paid", () => {
  // Collects the two titles that the sample creates, as their ids are needed outside the callback.
  const examples: ContasJson[] = [];
  const rent = { tipo: "pag", descricao: "Aluguel", valor: 900 };
  addExamples(
    admin,
    [{ default: (context) => void examples.push(titles(context).create(rent), titles(context).create(rent)) }],
    "small",
  );
  // The company's own title points to both examples in different ways: to the first as the
  // beginning of its row, to the second as its origin.
  const own = titles(admin).create({ ...rent, periodicidadeInicioId: examples[0].id, origemId: examples[1].id });
  // Being the beginning of a row doesn't hold an example back, being the origin of an own title
  // does. So one goes and one is kept.
  expect(removeExamples(admin)).toEqual({ removed: 1, kept: 1 });
  expect(examples.map(({ id }) => Boolean(titles(admin).find(id!)))).toEqual([false, true]);
  // Takes away what is left, so that later tests don't meet these rents.
  for (const { id } of [examples[1], own]) titles(admin).remove(id!);
  const methods = admin
    .records(PaymentMethodSchema)
    .list()
    .map(({ tipoPagamento }) => tipoPagamento);
  // The file had created cash alone, yet after the examples are removed the company has the five
  // usual types.
  expect(methods.toSorted()).toEqual(["CARTAO CREDITO", "CARTAO DEBITO", "CREDIARIO", "DINHEIRO", "PIX"]);
});

it("settles several titles together or none, and names the one in the way", async () => {
  const list = [
    await create({ valor: 120 }, "pag"),
    await create({ valor: 80.5 }, "pag"),
    await create({ valor: 99.5 }, "pag"),
  ];
  const ids = list.map(({ id }) => id);
  // Settles the second title beforehand, to put it in the way of the joint payment.
  await send("/contas/add-pagamento", { id: ids[1], pagamento: { valor: 80.5, formaPagamentoId: cash.id } });
  const before = await balance();
  const joint = (wanted: unknown[]) =>
    outcome(send("/contas/faturamento-conjunto", { ids: wanted, formaPagamentoId: cash.id, tipo: "pag" }));
  // One settled title stops the whole payment, and the message gives its number. The unchanged
  // balance shows that the other two weren't booked either.
  expect(await joint(ids)).toContain(`a conta nº ${list[1].numero}`);
  expect(await balance()).toBe(before);
  expect(await joint([ids[0], ids[2]])).toBe("done");
  // 120.00 and 99.50 leave the account, 219.50 together.
  expect(await balance()).toBeCloseTo(before - 219.5);
  // A form that was opened before the payment leaves the title paid.
  const { contas } = await send(
    `/contas/${ids[0]}`,
    { contas: { ...list[0], obs: "Pago no balcão", situacao: "PENDENTE", pagamentos: [] } },
    admin,
    "PUT",
  );
  // The stale form says that the title is open and has no payments. Its note is taken over, its
  // state and payments are not.
  expect(contas).toMatchObject({ situacao: "QUITADO", totalPago: 120, obs: "Pago no balcão" });
});

it("takes less than somebody owes for several titles: what falls due first is paid first", async () => {
  const due = (days: number) => startOf(addDays(today(), days));
  const owes = (valor: number, days: number, pessoaId = "lucia") =>
    create({ valor, vencimento: due(days), pessoaId, pessoaNome: "Lúcia" });
  // The debts are listed in another order than they fall due, so that a payment in the order of
  // the ids would be noticed. They add up to 97.51.
  const list = [await owes(11.18, 20), await owes(31.53, 2), await owes(54.8, 5)];
  const before = await balance();
  const pay = (ids: unknown[], valor: number) =>
    outcome(
      send("/contas/faturamento-conjunto", { ids, valor, formaPagamentoId: cash.id, tipo: "rec", divida: 97.51 }),
    );
  const ids = list.map(({ id }) => id);
  // One cent more than the sum is refused, before anything is booked.
  expect(await pay(ids, 97.52)).toContain("somam R$");
  expect(await pay(ids, 50)).toBe("done");
  // 50.00 first pays the 31.53 due in two days. The remaining 18.47 goes to the one due in five
  // days, 54.80 − 18.47 = 36.33, and nothing is left for the 11.18.
  expect(ids.map((id) => admin.records(ContasSchema).get(id!).divida ?? 0)).toEqual([11.18, 0, 36.33]);
  expect(await balance()).toBeCloseTo(before + 50);
  const other = await owes(61.18, 1, "rui");
  // A partial amount can't be spread over the debts of two people.
  expect(await pay([ids[2], other.id], 10)).toContain("uma pessoa só");
});

it("settles thousands while others go on, and names what a colleague has paid meanwhile", async () => {
  // The amounts 11 to 14 add up to 50, which the balance must show at the end, whoever has booked
  // each of them.
  const list = await Promise.all([11, 12, 13, 14].map((valor) => create({ valor })));
  const before = await balance();
  // Each title is a piece of its own.
  let now = 0;
  // Each look at the clock adds a second, so the joint payment believes that its time is up after
  // each title and lets other requests in.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  // Deliberately not awaited: the payment by the colleague below has to arrive while this one is
  // still at work.
  const work = outcome(
    send("/contas/faturamento-conjunto", { ids: list.map(({ id }) => id), formaPagamentoId: cash.id, tipo: "rec" }),
  );
  await send("/contas/add-pagamento", { id: list[3].id, pagamento: { valor: 14, formaPagamentoId: cash.id } });
  // The title paid meanwhile is not paid twice and doesn't undo the other three; the answer names
  // it instead.
  expect(await work).toMatch(
    new RegExp(`Feito em 3 contas. Ficou como estava a conta nº ${list[3].numero} .*já está quitada`),
  );
  // Put back before the next test, which would otherwise run with the false clock.
  clock.mockRestore();
  expect(await balance()).toBeCloseTo(before + 50);
  // Four movements for four titles, each with a time of its own, so that their order in the
  // account is clear even after a joint payment.
  const moved = admin.records(MovimentoCaixaSchema).list({ match: { sourceId: list.map(({ id }) => id!) } });
  expect([moved.length, new Set(moved.map(({ createdAt }) => createdAt)).size]).toEqual([4, 4]);
});

it("payments of one past moment stand in the account one after the other", async () => {
  // All seven payments carry this same moment, so nothing but `createdAt` can tell their order.
  const dataHora = startOf(addDays(today(), -3));
  for (let paid = 1; paid <= 7; paid++) {
    const { id } = await create();
    await send("/contas/add-pagamento", { id, pagamento: { valor: paid, dataHora, formaPagamentoId: cash.id } });
  }
  const moved = admin.records(MovimentoCaixaSchema).list({ match: { valor: [1, 2, 3, 4, 5, 6, 7] } });
  // The amounts 1 to 7 could occur in other movements too; the day of the payment picks out those
  // of this test.
  const order = moved
    .filter(({ competence }) => competence === dataHora)
    .map(({ valor, createdAt }) => [valor, Date.parse(createdAt!) - Date.parse(dataHora)]);
  // The first payment stands at the moment itself, and each further one a millisecond later:
  // payment 1 at 0 and payment 7 at 6.
  expect(order.sort(([a], [b]) => a! - b!)).toEqual([1, 2, 3, 4, 5, 6, 7].map((paid) => [paid, paid - 1]));
});

it("books a payment once when its answer was lost", async () => {
  const { id } = await create({ valor: 107 });
  const before = await balance();
  // A context with a fixed request id, as when a client repeats a request whose answer it never
  // got.
  const again = new Context(store, { ...admin.caller, requestId: "pay-107" });
  const pay = () => send("/contas/add-pagamento", { id, pagamento: { valor: 107, formaPagamentoId: cash.id } }, again);
  // Tries both cases: two requests at the same time, and one that comes after the work is done.
  await Promise.all([pay(), pay()]);
  await pay();
  expect(await balance()).toBeCloseTo(before + 107);
  expect((await reread(id)).pagamentos).toHaveLength(1);
});

it("pays a late bill with the interest that its supplier has reckoned, and no more than is owed in time", async () => {
  // Pays 123.47 for a debt of 100.00, where 23.47 is more than the debt unless it is declared as
  // interest.
  const pay = (id: string | undefined, valorJuros: number) =>
    outcome(send("/contas/add-pagamento", { id, pagamento: { valor: 123.47, valorJuros, formaPagamentoId: cash.id } }));
  const late = await create({ vencimento: startOf(addDays(today(), -40)) }, "pag");
  // Two refusals: the late bill without any declared interest, and a bill due today with interest,
  // as interest isn't accepted before a bill is late.
  expect([await pay(late.id, 0), await pay((await create({}, "pag")).id, 23.47)]).toEqual([
    expect.stringContaining("passa da dívida"),
    expect.stringContaining("passa da dívida"),
  ]);
  // The same late bill with 23.47 declared as interest leaves 100.00 for the debt itself, which
  // settles it.
  expect(await pay(late.id, 23.47)).toBe("done");
  expect(await reread(late.id)).toMatchObject({
    situacao: "QUITADO",
    totalPago: 123.47,
    pagamentos: [{ valor: 123.47, valorJuros: 23.47 }],
  });
});

it("cancels only what has no payments, and deletes or cancels payments with their money", async () => {
  const { id } = await create();
  const { contas } = await send("/contas/add-pagamento", { id, pagamento: { valor: 30, formaPagamentoId: cash.id } });
  const cancel = () => outcome(send("/contas/cancelar", { id, motivo: "Lançada em duplicidade" }));
  // A payment of 30.00 out of 100.00 is enough to forbid cancelling.
  expect(await cancel()).toContain("tem pagamentos");
  await send("/contas/delete-pagamento", { id, pagamentoId: contas.pagamentos![0].id });
  // After the last payment is deleted the member is gone altogether, instead of staying as an
  // empty list.
  expect(await reread(id)).not.toHaveProperty("pagamentos");
  // The reason must have 15 to 120 characters. The one used for `cancel` has 22.
  expect(await outcome(send("/contas/cancelar", { id, motivo: "curto" }))).toContain("entre 15 e 120");
  expect(await cancel()).toBe("done");
  expect(await reread(id)).toMatchObject({ situacao: "CANCELADO", motivoCancelamento: "Lançada em duplicidade" });
});

it("changes many only with a target, and settled ones in no amount", async () => {
  const person = newPerson("Rita");
  const [open, other] = [await create({ pessoaId: person.id }), await create({ pessoaId: person.id })];
  // Settles one of the two titles, so that the same change can meet an open and a settled one.
  await send("/contas/add-pagamento", { id: other.id, pagamento: { formaPagamentoId: cash.id, valor: 100 } });
  const change = (listContasRequest: object, alteracao: object) =>
    outcome(send("/contas/alteracao-conjunta", { tipo: "rec", listContasRequest, alteracao }));
  // An empty filter would mean every title of the company, so it is refused instead of being
  // carried out.
  expect(await change({}, { valor: 1 })).toContain("nenhuma conta é alterada");
  // Whoever names a settled title by its id is told that its amount can't change.
  expect(await change({ filter: { ids: [open.id, other.id] } }, { valor: 90 })).toContain("já está quitada");
  // Chosen by person, the settled title is passed over without a refusal: the open one becomes 90
  // and the other stays at 100.
  expect(await change({ pessoaId: person.id }, { valor: 90 })).toBe("done");
  expect([(await reread(open.id)).valor, (await reread(other.id)).valor]).toEqual([90, 100]);
  // The chart account is no amount, so it may change on the settled title too.
  expect(await change({ pessoaId: person.id }, { planoContaId: "p1", planoContaNome: "Vendas" })).toBe("done");
  expect((await reread(other.id)).planoContaNome).toBe("Vendas");
});

it("says what a joint change leaves to do: new boletos, and plans for payments that nobody has made", async () => {
  const [billed, late] = [await create({}), await create({ vencimento: startOf(addDays(today(), -2)) })];
  // The boleto is written into the record directly; no bank is needed for this test.
  titles(admin).update(billed.id!, { ...titles(admin).get(billed.id!), boletoUrl: "/boleto" });
  const listContasRequest = { ids: [billed.id, late.id] };
  const change = async (alteracao: object) =>
    (
      await send<AlteracaoConjuntaResponseJson>("/contas/alteracao-conjunta", {
        tipo: "rec",
        listContasRequest,
        alteracao,
      })
    ).avisos;
  // A new amount makes the boleto that was issued wrong, so the answer says that one has to be
  // made again.
  expect(await change({ valor: 90 })).toEqual([expect.stringContaining("1 boleto não vale mais")]);
  // Neither title has a payment method, yet the second notice counts one of them, as the first
  // notice already speaks of the overdue one.
  expect(await change({ baixaAutomatica: true })).toEqual([
    expect.stringContaining("1 conta já venceu"),
    expect.stringContaining("1 conta ainda não tem forma de pagamento"),
  ]);
});

it("merges debts into one title; cancelling it opens them again", async () => {
  const person = newPerson("Sérgio");
  const list = [
    await create({ pessoaId: person.id, valor: 40, descricao: "Frete do CT-e 8", numDocumento: "CT-e 8" }),
    await create({ pessoaId: person.id, valor: 2.5, vencimento: startOf(addDays(today(), -40)) }),
  ];
  const ids = list.map(({ id }) => id);
  // The debt of somebody else in the list stops the merge. The same ids are merged right
  // afterwards, so the refusal must leave them untouched.
  const stranger = await create({ pessoaId: newPerson("Tânia").id });
  expect(await outcome(send("/contas/mescla", { ids: [...ids, stranger.id] }))).toContain("mesma pessoa");
  await send("/contas/mescla", { ids });
  // The merged debts are no longer pending, so the one pending title of this person is the new
  // one.
  const gathered = titles(admin).first({ match: { pessoaId: person.id, situacao: "PENDENTE" } })!;
  const names = { descricao: "Frete do CT-e 8, Venda a prazo", numDocumento: "CT-e 8" };
  expect(gathered).toMatchObject({ valor: 42.5, ...names });
  // The new title falls due today, although one of the debts was 40 days late.
  expect(dayOf(gathered.vencimento!)).toBe(today());
  // The balance of the person is 42.50, not 85.00: debts that are part of an invoice don't count
  // beside it.
  expect(admin.records(PersonSchema).get(person.id!).cliente?.saldoDevedor).toBe(42.5);
  // A debt inside the invoice can't be paid by itself, or the same money would still be owed
  // through the invoice.
  expect(
    await outcome(send("/contas/add-pagamento", { id: ids[0], pagamento: { valor: 1, formaPagamentoId: cash.id } })),
  ).toContain("faz parte de uma fatura");
  await send("/contas/cancelar", { id: gathered.id, motivo: "Mesclada por engano" });
  expect(await reread(ids[0])).toMatchObject({ situacao: "PENDENTE", divida: 40 });
});

it("a customer sees each of forty freights in their invoice, also when it was gathered in two steps", async () => {
  const pessoaId = newPerson("Transportes Ímpar", "contas@impar.example").id;
  // Merges the titles and finds the result through the first of them, which holds the id of its
  // invoice.
  const merge = async (ids: (string | undefined)[]) => {
    await send("/contas/mescla", { ids });
    return titles(admin).get(ids[0]!).faturaId!;
  };
  const ids: string[] = [];
  for (let number = 101; number <= 140; number++) {
    const numDocumento = `CT-e ${number}`;
    ids.push((await create({ pessoaId, valor: number, descricao: `Frete ${number}`, numDocumento })).id!);
  }
  // Freights 101 to 130 go into a first invoice. 50.00 is paid on it before it is merged with the
  // last ten into a second one.
  const first = await merge(ids.slice(0, 30));
  await send("/contas/add-pagamento", { id: first, pagamento: { valor: 50, formaPagamentoId: cash.id } });
  const id = await merge([first, ...ids.slice(30)]);
  const { contasList } = await send<{ contasList: ContasJson[] }>("/contas/send-payment-link", {
    ids: [id],
    channel: "email",
  });
  const address = `/public/cobranca/${keyIn(contasList[0].checkoutUrl)}`;
  const { partes } = await send<{ partes: string[] }>(address, {}, admin, "GET");
  // Forty freights and one line for what was paid: the customer must see the freights inside the
  // first invoice, not that invoice as a single line.
  expect(partes).toHaveLength(41);
  // The ten freights added directly come first, 131 to 140. Those of the first invoice follow from
  // position 10 on, and the deduction of 50.00 stands last.
  expect([partes[0], partes[10], partes[40]]).toEqual([
    "CT-e 131 · Frete 131 · R$ 131,00",
    "CT-e 101 · Frete 101 · R$ 101,00",
    "Já pago ou abatido · R$ -50,00",
  ]);
  // The printed duplicata must reach the nested freights as well; 120 belongs to the first
  // invoice.
  const { response } = await send<{ response: object }>("/contas/duplicata", { ids: [id, (await create()).id] });
  expect(JSON.stringify(response)).toContain("Frete 120");
});

it("renegotiates a debt as it stands now: what was paid meanwhile is not owed again, and instalments are cancelled together", async () => {
  const person = newPerson("Otávio");
  const { id } = await create({ pessoaId: person.id, valor: 100 });
  // Sends the sum that the user saw on the screen along with the terms, so that the server can
  // compare it with the present debt.
  const agree = (divida: number) =>
    send("/contas/mescla", { ids: [id], parcelas: 3, vencimento: startOf(today()), valor: divida, divida });
  const pay = (title?: string) =>
    send("/contas/add-pagamento", { id: title, pagamento: { valor: 20, formaPagamentoId: cash.id } });
  await pay(id);
  // 20.00 was paid since the form was opened, so an agreement over 100.00 is refused and the
  // present sum of 80.00 is named.
  expect(await outcome(agree(100))).toContain("agora soma R$ 80,00");
  await agree(80);
  const parts = titles(admin).list({
    match: { pessoaId: person.id, situacao: "PENDENTE" },
    orderBy: [{ fieldName: "numero" }],
  });
  // 8000 cents divided by three are 2666 each with 2 over, and both go to the first instalment.
  expect(parts.map(({ valor }) => valor)).toEqual([26.68, 26.66, 26.66]);
  expect(await outcome(pay(id))).toContain(`faz parte de uma renegociação (conta nº ${parts[0].numero})`);
  // Cancels the second instalment on purpose, while the payment below is made on the first. The
  // refusal shows that the instalments are judged together.
  const cancel = () => outcome(send("/contas/cancelar", { id: parts[1].id, motivo: "Cliente desistiu do acordo" }));
  const { pagamentos } = (await pay(parts[0].id)).contas;
  expect(await cancel()).toContain("tem pagamentos");
  await send("/contas/delete-pagamento", { id: parts[0].id, pagamentoId: pagamentos![0].id });
  expect(await cancel()).toBe("done");
  // Cancelling one instalment has cancelled all three, and the first debt is open again with
  // 80.00, as its own payment of 20.00 still counts.
  expect(
    (await Promise.all([...parts, { id }].map((title) => reread(title.id)))).map(({ situacao, valorAberto = 0 }) => [
      situacao,
      valorAberto,
    ]),
  ).toEqual([...parts.map(() => ["CANCELADO", 0]), ["PENDENTE", 80]]);
});

it("asks for the money of a cheque that came back, and of instalments that were agreed on instead", async () => {
  const person = newPerson("Otávio");
  const cheque = async () => (await create({ pessoaId: person.id, valor: 100, tipoPagamento: "CHEQUE" })).id!;
  // Four cheques with different fates: one never touched, one paid and undone the same day, one
  // paid yesterday and undone today, and one replaced by instalments.
  const [held, mistyped, bounced, other] = [await cheque(), await cheque(), await cheque(), await cheque()];
  for (const id of [mistyped, bounced]) {
    // The date of the payment is what tells the two apart: undone on its own day it was a typing
    // error, undone later the cheque came back.
    const dataHora = startOf(addDays(today(), id === bounced ? -1 : 0));
    const pagamento = { valor: 100, formaPagamentoId: cash.id, dataHora };
    const { pagamentos } = (await send("/contas/add-pagamento", { id, pagamento })).contas;
    await send("/contas/delete-pagamento", { id, pagamentoId: pagamentos![0].id });
  }
  await send("/contas/mescla", { ids: [other], parcelas: 2, vencimento: startOf(today()), divida: 100 });
  const open = titles(admin).list({ match: { pessoaId: person.id, situacao: "PENDENTE" } });
  // No boleto is made for a debt while its cheque is still held. The returned cheque and the two
  // new instalments may carry one.
  expect(new Set(open.filter((title) => !canCarryBoleto(title)).map(({ id }) => id))).toEqual(
    new Set([held, mistyped]),
  );
  // Three cheques remain pending and two instalments replace the fourth, which makes five.
  expect(open).toHaveLength(5);
});

it("asks whether a typed debt is the one that its sale has made already", async () => {
  const person = newPerson("Olga");
  const debt = { pessoaId: person.id, pessoaNome: "Olga", valor: 80, vencimento: startOf(addDays(today(), 30)) };
  // Makes the debt as a sale would, with the order as its origin, so that the one typed below can
  // be its double.
  const [made] = makeTitles(admin, { tipo: "rec", origem: "PEDIDO", origemId: "olga" }, [
    { ...debt, key: "olga", descricao: "Pedido Nº 7" },
  ]);
  // Another description and another due day, but the same person and amount. That is enough for
  // the question.
  const contas = { ...debt, descricao: "Cimento", vencimento: startOf(addDays(today(), 10)) };
  const type = (mesmaDivida?: boolean) => send("/contas", { tipo: "rec", contas, mesmaDivida });
  expect(await outcome(type())).toContain(`conta nº ${made!.numero} de Olga`);
  // The answer yes creates nothing and returns the title of the sale. The answer no stores a
  // second one.
  expect((await type(true)).contas.id).toBe(made!.id);
  expect((await type(false)).contas.id).not.toBe(made!.id);
  // An amount of 81 instead of 80 raises no question.
  expect(await outcome(send("/contas", { tipo: "rec", contas: { ...contas, valor: 81 } }))).toBe("done");
});

it("asks whether a supplier's monthly bill is the sum of what was entered for each delivery", async () => {
  const { id: pessoaId } = newPerson("Protec");
  const type = (valor: number, vencimento = startOf(addDays(today(), 10))) =>
    outcome(send("/contas", { tipo: "pag", contas: { pessoaId, valor, descricao: "Coroas", vencimento } }));
  // Two deliveries of the same amount and day are accepted without a question; here it is the sum
  // that matters, 250 + 250 + 310 = 810.
  for (const valor of [250, 250, 310]) expect(await type(valor)).toBe("done");
  // Exactly the sum of the open entries raises the question, one real more does not.
  expect(await type(810)).toMatch(/^MESMO_DINHEIRO: .*de Protec somam também R\$\s810,00/);
  expect(await type(811)).toBe("done");
  // Who buys for as much each month, in instalments, isn't asked about those of the last time.
  const { id: mill } = newPerson("Moinho");
  const vencimento = startOf(addDays(today(), 30));
  const contas = { pessoaId: mill, valor: 900, parcelas: 3, descricao: "Farinha", vencimento };
  expect(await outcome(send("/contas", { tipo: "pag", contas }))).toBe("done");
  // Again 900, the sum of the three instalments entered before, but divided in the same way and
  // due 15 days later. It counts as a new purchase.
  const next = { ...contas, vencimento: startOf(addDays(today(), 45)) };
  expect(await outcome(send("/contas", { tipo: "pag", contas: next }))).toBe("done");
});

it("asks whether typed instalments are those of a sale that waits for its day: they would be owed twice", async () => {
  const { id: pessoaId = "" } = newPerson("Ivo");
  // The feast costs 90 × 100 = 9000. It takes place in 90 days and the order has no payments yet,
  // so no title exists that could be compared.
  const servicos = [{ id: "1", servicoNome: "Festa", quantidade: 90, valorUnitario: 100 }];
  const previsaoEntrega = startOf(addDays(today(), 90));
  createOrder(admin, { tipo: "ped", pessoa: { id: pessoaId, nome: "Ivo" }, servicos, previsaoEntrega });
  const contas = {
    pessoaId,
    pessoaNome: "Ivo",
    descricao: "Parcela da festa",
    vencimento: startOf(addDays(today(), 30)),
  };
  // `more` is spread last, so it can add the answer to the question or replace `contas` entirely.
  const type = (valor: number, more?: object) =>
    outcome(send("/contas", { tipo: "rec", contas: { ...contas, valor }, ...more }));
  // 3000 is a third of the 9000 and falls due before the feast, so it looks like one of its
  // instalments.
  expect(await type(3000)).toMatch(/Ivo já deve R\$.9\.000,00: Pedido Nº \d+\. É a mesma dívida/);
  // If it is the same debt, no title can be returned, as the sale has made none; the user is sent
  // to the order to enter the payment there.
  expect(await type(2700, { mesmaDivida: true })).toContain("lance um pagamento a prazo");
  // The answer no stores the title, and a small amount such as 70 isn't asked about at all.
  expect([await type(3000, { mesmaDivida: false }), await type(70)]).toEqual(["done", "done"]);
  // Nobody is asked again about what he owes each month, nor about an odd debt that is due after the sale's day.
  const later = { ...contas, valor: 2700, vencimento: startOf(addDays(today(), 91)) };
  // Having said no to 3000 once, the user may enter it again. The 2700 fall due on day 91, one day
  // after the feast.
  expect([await type(3000), await type(2700, { contas: later })]).toEqual(["done", "done"]);
  // The deposit for a feast that is only quoted yet is asked about too.
  const { id: other = "" } = newPerson("Lara");
  // For a quote the wording differs: the customer is going to owe the money. 4500 is half of the
  // quoted sum.
  createOrder(admin, { tipo: "orc", pessoa: { id: other, nome: "Lara" }, servicos, previsaoEntrega });
  expect(await type(4500, { contas: { ...contas, pessoaId: other, valor: 4500 } })).toContain("Lara vai dever");
});

it("lets nothing off for early payment of a debt that is put off", async () => {
  const person = newPerson("Olívia");
  const { id } = await create({ pessoaId: person.id, valor: 100, descontoDiaPercentual: 10 });
  // Today the debt costs 90, because 10 percent are let off for early payment; owedLater gives the
  // 100 that count once it is put off.
  expect((await reread(id)).divida).toBe(90);
  expect(owedLater(await reread(id))).toBe(100);
  await send("/contas/mescla", { ids: [id], parcelas: 2, vencimento: startOf(today()), divida: 100 });
  const parts = titles(admin).list({ match: { pessoaId: person.id, situacao: "PENDENTE" } });
  // The instalments are halves of 100. Halves of 90 would grant the discount for a payment that
  // comes later.
  expect(parts.map(({ valor }) => valor)).toEqual([50, 50]);
});

it("what came back of one sale lowers its own debt, also when a merge is undone afterwards", async () => {
  const person = newPerson("Vera");
  const [own, other] = [
    await create({ pessoaId: person.id, valor: 100 }),
    await create({ pessoaId: person.id, valor: 50 }),
  ];
  await send("/contas/mescla", { ids: [own.id, other.id] });
  const merged = titles(admin).get(titles(admin).get(own.id!).faturaId!);
  // Takes 3000 cents off the merged title, but names first the debt from which the goods came
  // back.
  lowerPayable(admin, merged.id!, { id: "back", amount: 30_00, reason: "Devolução", debts: [own, merged] });
  await send("/contas/cancelar", { id: merged.id, motivo: "Reunidas por engano" });
  // After the merge is undone, the reduction is found on its own debt, 100 − 30 = 70, and the
  // other one is still 50.
  expect([own, other].map(({ id }) => titles(admin).get(id!).valorAberto)).toEqual([70, 50]);
});

it("merged debts let off as much for early payment as each of them did, and cost as much when they are paid late", async () => {
  const vencimento = startOf(addDays(today(), 10));
  // Merges titles of a new person on each call, so the one pending title found afterwards is the
  // result. Returns what it costs in 0, 5, 6 and 13 days, in cents, while the debts are due in 10.
  const merge = async (...list: ContasJson[]) => {
    const person = newPerson("Otto");
    const made = [];
    for (const one of list) made.push(await create({ pessoaId: person.id, valor: 100, vencimento, ...one }));
    await send("/contas/mescla", { ids: made.map(({ id }) => id) });
    const [merged] = titles(admin).list({ match: { pessoaId: person.id, situacao: "PENDENTE" } });
    return [0, 5, 6, 13].map((days) => debtOn(merged!, addDays(today(), days)).total);
  };
  const half = { descontoDiaPercentual: 10, descontoDiasAteVencimento: 5, multaPercentual: 2, jurosDiaPercentual: 0.5 };
  // Up to day 5, five days before the due date, each debt of 100 lets off 10: 180. From day 6 it
  // is 200. On day 13, three days late, 2 percent and three times 0.5 percent add 4 and 3: 207.
  expect(await merge(half, half)).toEqual([180_00, 180_00, 200_00, 207_00]);
  // The discounts of 10 and 20 add up to 30. They end together after day 5, and since the second
  // debt has no terms for late payment, day 13 costs nothing extra.
  expect(await merge(half, { descontoDiaValor: 20 })).toEqual([170_00, 170_00, 200_00, 200_00]);
  const late = { ...half, vencimento: startOf(addDays(today(), -1)) };
  // Both debts were due yesterday: each costs 100 + 2 + 0.50, so together they are 205 when they
  // are merged.
  expect((await merge(late, late))[0]).toBe(205_00);
});

it("shows and changes only the kinds that the user may", async () => {
  // The group may see and change receivables. It has no right to payables, nor one to settle
  // anything.
  const group = admin.records(UserGroupSchema).create({
    name: "Cobrança",
    permissions: { "financeiro.contas_receber.consulta": {}, "financeiro.contas_receber.altera": {} },
  });
  system.users.create(
    {
      name: "Bia",
      email: "bia@x.example",
      username: "bia",
      defaultOrgId: "loja",
      orgs: { loja: { orgId: "loja", groupId: group.id, status: "USER_STATUS_ACTIVE" } },
    },
    "bia",
  );
  const bia = as("bia");
  const payable = await create({}, "pag");
  const { contasList } = await send<{ contasList: ContasJson[] }>("/contas/list", {}, bia);
  // A list without a kind is narrowed to what the user may see, without an error. Asking for
  // payables outright is refused.
  expect(new Set(contasList.map(({ tipo }) => tipo))).toEqual(new Set(["rec"]));
  expect(await outcome(send(`/contas/${payable.id}`, {}, bia, "GET"))).toContain("PERMISSION");
  expect(await outcome(send("/contas/list", { tipo: "pag" }, bia))).toContain("PERMISSION");
  // The history of a title would tell as much as the title itself, so it is hidden too.
  expect(await outcome(send("/audit/list", { module: "contas", recordId: payable.id }, bia))).toContain("NOT_FOUND");
  // Nor does a title settle itself for somebody who may settle none.
  const { id } = await create();
  // The mask names just the changed members, so a refusal can be traced to that one member.
  const change = (contas: ContasJson) =>
    outcome(send(`/contas/${id}`, { id, contas, updateMask: { paths: Object.keys(contas) } }, bia, "PUT"));
  expect([await change({ obs: "Ligar de novo" }), await change({ baixaAutomatica: true })]).toEqual([
    "done",
    expect.stringContaining("PERMISSION"),
  ]);
});

it("sends each customer his own charges, and settles what he pays at his bank", async () => {
  const [ana, bia, caio] = [newPerson("Ana", "ana@x.example"), newPerson("Bia", "bia@x.example"), newPerson("Caio")];
  // Ana owes twice, Bia once, and Caio has no address. The same amount everywhere means that a
  // payment can't be matched by its value.
  const list = await Promise.all(
    [ana, bia, caio, ana].map(({ id, name }) => create({ pessoaId: id, pessoaNome: name, valor: 59.9 })),
  );
  const { contasList, falhas } = await send<{ contasList: ContasJson[]; falhas: string[] }>(
    "/contas/send-payment-link",
    { ids: list.map(({ id }) => id), channel: "email" },
  );
  expect([contasList.map(({ pessoaNome }) => pessoaNome), falhas]).toEqual([
    ["Ana", "Bia", "Ana"],
    [expect.stringMatching(/^O cliente da conta nº \d+ \(Caio, .* está sem e-mail/)],
  ]);
  // Three links for three titles: Ana gets one for each of hers, not a common one.
  expect(new Set(contasList.map(({ checkoutUrl }) => checkoutUrl)).size).toBe(3);
  const key = /conta=(\w+)/.exec(contasList[1].checkoutUrl!)![1];
  // A context with nothing but the store, as for a visitor who isn't logged in. The key in the
  // link is what opens the page.
  const page = await call<{ pix: string; valor: string }>(new Context(store), "GET", `/public/cobranca/${key}`);
  expect(page.valor).toBe("R$ 59,90");
  // Pays as the customer's bank would, with the Pix code from the page. The second attempt finds
  // the title settled and is refused.
  const pay = () => outcome(call(new Context(store), "POST", "/public/banco", { codigo: page.pix }));
  expect([await pay(), await pay()]).toEqual(["done", expect.stringContaining("já está quitada")]);
  expect(await reread(contasList[1].id)).toMatchObject({ situacao: "QUITADO" });
  expect(await reread(contasList[0].id)).toMatchObject({ situacao: "PENDENTE" });

  // Renegotiated, its old link thanks nobody for a payment.
  await send("/contas/mescla", { ids: [contasList[0].id], parcelas: 2, vencimento: startOf(today()) });
  // The link from the first mail, whose title has since been replaced by two instalments. The page
  // says so, instead of calling the debt paid.
  const old = /conta=(\w+)/.exec(contasList[0].checkoutUrl!)![1];
  expect(await call(new Context(store), "GET", `/public/cobranca/${old}`)).toMatchObject({ situacao: "SUBSTITUIDO" });
});

it("charges by hand, too, whom the customer has named for it", async () => {
  // Two addresses, of which the second is marked for billing. Only that one may get the mail,
  // although the first comes earlier in the list.
  const contacts = [{ email: "compras@x.example" }, { email: "contas@x.example", receivesBilling: true }];
  const firm = admin.records(PersonSchema).create({ name: "Firma", contacts });
  const { id } = await create({ pessoaId: firm.id, pessoaNome: "Firma" });
  await send("/contas/send-payment-link", { ids: [id], channel: "email" });
  expect(contacts.map(({ email }) => mailsTo(store, email).length)).toEqual([0, 1]);
});

it("keeps what is paid while hundreds of links are on their way, and asks for it no more", async () => {
  const { id: pessoaId } = newPerson("Hugo", "hugo@x.example");
  // Makes 200 titles at once, without a request for each, so that sending their links takes long
  // enough for a payment in between.
  const list = makeTitles(
    admin,
    { tipo: "rec", origem: "CONTRATO", origemId: "links" },
    Array.from({ length: 200 }, (_, key) => ({ key: `${key}`, pessoaId, valor: 10, vencimento: startOf(today()) })),
  );
  // Left without await, so that the payment below happens while the mails are being sent.
  const sending = send<{ falhas: string[] }>("/contas/send-payment-link", {
    ...{ ids: list.map(({ id }) => id), channel: "email" },
  });
  const last = list.at(-1)!.id;
  // Waits until the first title has its link, which proves that the sending has begun;
  // setImmediate gives it room to go on between two looks.
  while (!titles(admin).get(list[0]!.id!).checkoutUrl) await new Promise(setImmediate);
  await send("/contas/add-pagamento", { id: last, pagamento: { valor: 10, formaPagamentoId: cash.id } });
  const { falhas } = await sending;
  // The last title was settled before its turn: it stays settled and no mail asks for it, which
  // leaves 199 of 200.
  expect([(await reread(last)).situacao, mailsTo(store, "hugo@x.example").length]).toEqual(["QUITADO", 199]);
  expect(falhas).toEqual([expect.stringContaining("não está em aberto")]);
});

it("whoever may pay less now reads until when, and what it costs then", async () => {
  const person = newPerson("Dora", "dora@x.example");
  const vencimento = startOf(addDays(today(), 10));
  // 10 percent off until five days before the due date. As the title is due in ten days, the offer
  // ends in five.
  const terms = { descontoDiaPercentual: 10, descontoDiasAteVencimento: 5 };
  const { id } = await create({ pessoaId: person.id, pessoaNome: "Dora", valor: 100, vencimento, ...terms });
  const { contasList } = await send<{ contasList: ContasJson[] }>("/contas/send-payment-link", {
    ...{ ids: [id], channel: "email" },
  });
  const until = dayText(addDays(today(), 5));
  // Subject and page both name the two prices and the last day of the lower one.
  expect(mailsTo(store, "dora@x.example")[0]!.subject).toContain(`R$ 100,00 (R$ 90,00 até ${until})`);
  const key = /conta=(\w+)/.exec(contasList[0].checkoutUrl!)![1];
  expect(await call(new Context(store), "GET", `/public/cobranca/${key}`)).toMatchObject({
    valor: "R$ 90,00",
    depois: `com desconto, até ${until}; depois, R$ 100,00`,
  });
});

it("makes one boleto, and a new one after the amount has changed", async () => {
  const { id } = await create({ vencimento: startOf(addDays(today(), 10)) });
  // No method of the type boleto exists at this point, and the message asks for one. A test before
  // this one that creates such a method would break it.
  expect(await outcome(send(`/contas/${id}/boleto`, {}))).toContain("Cadastre uma forma de pagamento");
  admin.records(PaymentMethodSchema).create({ nome: "Boleto", tipoPagamento: "BOLETO", juros: 1 });
  // Lets the sample bank fail first: the refusal must leave nothing behind that keeps the next
  // attempt from succeeding.
  switchCounterpart(store, "banco-boletos", { mode: "down" });
  expect(await outcome(send(`/contas/${id}/boleto`, {}))).toContain("não respondeu");
  switchCounterpart(store, "banco-boletos", { mode: "ok" });
  const { contas } = await send(`/contas/${id}/boleto`, {});
  // The interest comes from the payment method, whose `juros` is 1.
  expect(contas).toMatchObject({ jurosMesPercentual: 1 });
  // A second request returns the boleto that is there, with the same line of digits.
  expect((await send(`/contas/${id}/boleto`, {})).contas.boletoLinhaDigitavel).toBe(contas.boletoLinhaDigitavel);
  const { contas: changed } = await send(`/contas/${id}`, { contas: { ...contas, valor: 150 } }, admin, "PUT");
  // A boleto with the former amount would be wrong, so changing the title removes it, and the bank
  // no longer accepts its code.
  expect(changed).not.toHaveProperty("boletoUrl");
  const pay = () => outcome(call(new Context(store), "POST", "/public/banco", { codigo: contas.boletoLinhaDigitavel }));
  expect(await pay()).toContain("não conhece este código");
});

it("invoices the sales of an agreement once", async () => {
  const fleet = newPerson("Frota Sul");
  const method = admin.records(PaymentMethodSchema).create({ nome: "Convênio", tipoPagamento: "CREDIARIO" });
  const agreement = admin.records(ConvenioSchema).create({
    pessoaId: fleet.id,
    pessoaNome: "Frota Sul",
    ativo: true,
    fechamento: 3,
    diaFechamento: 25,
    prazoVencimentoDias: 10,
    formaPagamentoId: method.id,
  });
  // Three sales that name the method of the agreement; they are what the invoice has to find.
  const lines = [200, 150, 130].map((valor, index) => ({
    key: String(index),
    descricao: "Abastecimento",
    valor,
    pessoaId: fleet.id,
    formaPagamentoPadrao: { formaPagamentoId: method.id },
  }));
  makeTitles(admin, { tipo: "rec", origem: "PEDIDO", origemId: "frota" }, lines);
  const invoice = () =>
    send<{ contaId: string; titulos: number; valor: number }>(`/convenios-frota/${agreement.id}/fatura`, {});
  const made = await invoice();
  // 200 + 150 + 130 = 480, gathered into one title that is due after the ten days of the
  // agreement.
  expect(made).toMatchObject({ titulos: 3, valor: 480 });
  expect(dayOf((await reread(made.contaId)).vencimento!)).toBe(addDays(today(), 10));
  // The customer owes 480 and not 960: the gathered sales no longer count by themselves.
  expect(admin.records(PersonSchema).get(fleet.id!).cliente?.saldoDevedor).toBe(480);
  // A second invoice finds nothing to gather and returns no title. The daily run after it must not
  // make another one either.
  expect((await invoice()).contaId).toBe("");
  closeAgreements(admin);
  expect(titles(admin).count({ match: { pessoaId: fleet.id, situacao: "PENDENTE" } })).toBe(1);
});

it("imports the good lines once, and names the others", async () => {
  // Forty lines with different amounts and documents but just seven customers, so the import meets
  // the same new person again and again.
  const lines = Array.from(
    { length: 40 },
    (_, index) => `Mensalidade;Cliente ${index % 7};${index + 1},50;10/0${(index % 9) + 1}/2027;D${index}`,
  );
  lines[3] = "Mensalidade;Cliente 1;abc;10/01/2027;X";
  lines[9] = "Mensalidade;;10;10/01/2027;Y";
  const fileContent = ["Descrição;Pessoa;Valor;Vencimento;Documento", ...lines].join("\n");
  const run = (options: object = {}) =>
    send<ImportResponseJson>("/contas/importa", {
      tipo: "rec",
      fileContent,
      importAccount: true,
      importPerson: true,
      ...options,
    });
  // The trial run reports the same numbers but stores nothing, or the real run below could not
  // count 38 new titles.
  expect(await run({ validateOnly: true })).toMatchObject({ total: 40, success: 38, failed: 2 });
  const { success, failed, errosByCategory } = await run();
  expect([success, failed]).toEqual([38, 2]);
  expect(Object.values(errosByCategory!).flatMap(({ errors = [] }) => errors.map(({ account }) => account))).toEqual([
    expect.stringContaining("Linha 5"),
    expect.stringContaining("Linha 11"),
  ]);
  // The same file again adds nothing; lines that are known already count neither as a success nor
  // as a failure.
  expect(await run()).toMatchObject({ success: 0, failed: 2 });
  expect(await run({ updateIfExists: true })).toMatchObject({ success: 0, failed: 2 });
  // replace changes the first match alone, the line with index 0, from 1,50 to 2,50. So one title
  // is updated and the others are left.
  expect(await run({ updateIfExists: true, fileContent: fileContent.replace("1,50;", "2,50;") })).toMatchObject({
    success: 1,
    updated: 1,
  });
});

it("leaves nobody behind whose lines were all refused", async () => {
  // The first line has no amount and the third names an unknown chart account; only the second is
  // good.
  const fileContent = [
    "Descrição;Pessoa;Valor;Vencimento;Documento;Plano de contas",
    "Boa conta;Nora Pinho;0;10/01/2027;N1;",
    "Boa conta;Olga Reis;10;10/01/2027;N2;",
    "Boa conta;Paulo Dias;10;10/01/2027;N3;Não há",
  ].join("\n");
  expect(
    await send<ImportResponseJson>("/contas/importa", {
      tipo: "rec",
      fileContent,
      importAccount: true,
      importPerson: true,
    }),
  ).toMatchObject({ success: 1, failed: 2 });
  // The import may create people, but somebody whose one line was refused must not appear in the
  // register.
  expect(
    ["Nora Pinho", "Olga Reis", "Paulo Dias"].filter((name) => admin.records(PersonSchema).exists({ match: { name } })),
  ).toEqual(["Olga Reis"]);
});

it("takes open instalments of another system: what is left of them, to the right one of two people with one name", async () => {
  // Two people who differ in nothing but their codes, as the import sees them.
  const [first, second] = ["901", "902"].map((codigo) =>
    admin.records(PersonSchema).create({ name: "José Dois Santos", codigo, tags: [{ value: "customer" }] }),
  );
  // The headings are those of another program. The lines try, in turn: a partly paid instalment, a
  // balance above the amount, a paid one, one without a code, and a repetition of the first.
  const fileContent = [
    "Nº Doc.;Parcela;Cód. Cliente;Cliente;Vencto;Valor;Saldo;Dt. Emissão",
    "V1;1/2;902;José Dois Santos;10/02/2027;R$ 1.234,56;R$ 234,56;03/11/2023",
    "V1;2/2;902;José Dois Santos;10/03/2027;R$ 100,00;R$ 102,30",
    "V2;;901;José Dois Santos;10/03/2027;50;0",
    "V3;;;José Dois Santos;10/03/2027;50;50",
    "V1;1/2;902;José Dois Santos;10/02/2027;R$ 1.234,56;R$ 234,56",
  ].join("\n");
  const { errosByCategory } = await send<ImportResponseJson>("/contas/importa", {
    tipo: "rec",
    fileContent,
    importAccount: true,
    importPerson: true,
  });
  expect(Object.values(errosByCategory!).flatMap(({ errors = [] }) => errors.map(({ reason }) => reason))).toEqual([
    "Não há saldo: a conta já foi paga ou cancelada.",
    'Há mais de uma pessoa com o nome "José Dois Santos": informe o CPF/CNPJ ou o código dela.',
    "É igual à linha 2; se forem duas contas, dê a cada uma o seu número de documento.",
  ]);
  expect(titles(admin).count({ match: { pessoaId: first!.id } })).toBe(0);
  // Of 1234.56 the 234.56 still open are taken, but where the balance of 102.30 exceeds the
  // amount, the 100.00 stay. 03:00 UTC is the start of 3 November 2023 three hours behind UTC.
  expect(titles(admin).list({ match: { pessoaId: second!.id }, orderBy: [{ fieldName: "vencimento" }] })).toMatchObject(
    [
      { descricao: "Documento V1", parcela: "1/2", valor: 234.56, createdAt: "2023-11-03T03:00:00.000Z" },
      { parcela: "2/2", valor: 100 },
    ],
  );
});

it("leaves a title that was paid in part as it is when its own file comes back, and knows namesakes by their codes and documents", async () => {
  const run = (lines: string[], options = {}) =>
    send<ImportResponseJson>("/contas/importa", {
      tipo: "rec",
      fileContent: lines.join("\n"),
      importAccount: true,
      importPerson: true,
      ...options,
    });
  // The open amounts of both namesakes together, in the order of the due dates, which differ by a
  // day from line to line.
  const owed = () =>
    titles(admin)
      .list({ match: { pessoaNome: "João Neto", situacao: "PENDENTE" }, orderBy: [{ fieldName: "vencimento" }] })
      .map(({ valorAberto }) => valorAberto);
  const head = "Cód. Cliente;CPF;Pessoa;Documento;Valor;Dívida;Vencimento";
  const lines = [
    "7;;João Neto;;100;100;10/04/2027",
    "007;;João Neto;N1;100;100;11/04/2027",
    "8;;João Neto;;100;100;12/04/2027",
    "8;52998224725;João Neto;N2;100;100;13/04/2027",
    ";11144477735;João Neto;N3;100;100;14/04/2027",
  ];
  await run([head, ...lines]);
  const people = admin.records(PersonSchema).list({ match: { name: "João Neto" } });
  // The code 007 means the same person as 7. The last line has just a CPF; as the namesake with
  // code 8 has another one, it goes to code 7, who had none. That makes three titles for him and
  // two for the other.
  expect(people.map(({ codigo, cpfCnpj, cliente }) => [codigo, cpfCnpj, cliente?.saldoDevedor])).toEqual([
    ["7", "11144477735", 300],
    ["8", "52998224725", 200],
  ]);
  for (const title of titles(admin).list({ match: { pessoaNome: "João Neto" } }))
    await send("/contas/add-pagamento", { id: title.id, pagamento: { valor: 30, formaPagamentoId: cash.id } });
  // The same file as the other system would give it after those payments: the amount is still 100,
  // but 70 is owed.
  const after = [head, ...lines.map((line) => line.replace("100;100", "100;70"))];
  // Neither way of importing may fail or take the payment of 30 off a second time, so each title
  // still owes 70.
  for (const options of [{}, { updateIfExists: true }])
    expect([(await run(after, options)).failed, owed()]).toEqual([0, [70, 70, 70, 70, 70]]);

  // An acquirer stands in no register.
  const acquirer = { pessoaNome: "Rede Serrana" };
  makeTitles(admin, { tipo: "rec", origem: "ENTRADA", origemId: "back" }, [
    { ...acquirer, key: "1", descricao: "Venda no cartão", valor: 97.5, vencimento: startOf("2027-04-20") },
  ]);
  // The line repeats the title of the acquirer by name, amount and due day. It must be recognised,
  // and no person may be made out of the name.
  await run([head, ";;Rede Serrana;;97,50;97,50;20/04/2027"]);
  expect([
    titles(admin).count({ match: acquirer }),
    admin.records(PersonSchema).count({ match: { name: "Rede Serrana" } }),
  ]).toEqual([1, 0]);
});

it("takes every instalment of a document that the file does not number, and follows a due date that moved", async () => {
  // Returns the counts of the import followed by the due days that are stored afterwards, so one
  // comparison covers both. Each line has the same document and amount; the due day is the only
  // difference.
  const run = async (days: string[], options = {}) => {
    const fileContent = ["Cliente;Documento;Valor;Vencimento", ...days.map((day) => `Lia Reis;77;50;${day}/2027`)].join(
      "\n",
    );
    const { success, failed } = await send<ImportResponseJson>("/contas/importa", {
      tipo: "rec",
      fileContent,
      importAccount: true,
      importPerson: true,
      ...options,
    });
    return [
      success,
      failed,
      ...titles(admin)
        .list({ match: { pessoaNome: "Lia Reis" }, orderBy: [{ fieldName: "vencimento" }] })
        .map(({ vencimento }) => dayOf(vencimento!).slice(5)),
    ];
  };
  const [first, moved] = [
    ["10/02", "10/03", "10/04"],
    ["10/02", "15/03", "10/04"],
  ];
  // With updating switched on, the three lines must still become three titles, not one that is
  // overwritten twice.
  expect(await run(first, { updateIfExists: true })).toEqual([3, 0, "02-10", "03-10", "04-10"]);
  expect(await run(first)).toEqual([0, 0, "02-10", "03-10", "04-10"]);
  // Without updating, the moved day is reported as a failure and the stored one stays. With it,
  // the 10th of March becomes the 15th.
  expect(await run(moved)).toEqual([0, 1, "02-10", "03-10", "04-10"]);
  expect(await run(moved, { updateIfExists: true })).toEqual([1, 0, "02-10", "03-15", "04-10"]);
  // The first file again, after a due date has changed here.
  expect(await run(first)).toEqual([0, 0, "02-10", "03-15", "04-10"]);
});

it("adds up what is late, due and paid today", async () => {
  const {
    receber,
    recebido,
    proximosDias,
    pagarReceberPorMes,
    maioresAtrasos = [],
  } = await send<DashboardResponseJson>("/contas/dashboard", {});
  // Relies on the tests before: some have left receivables that are due today, others payments
  // that were booked today.
  expect([
    Number(receber?.hoje?.qtde) > 0,
    Number(recebido?.hoje?.total) > 0,
    proximosDias?.length,
    pagarReceberPorMes?.length,
  ]).toEqual([true, true, 15, 12]);
  expect(maioresAtrasos.every(({ diasAtraso }) => Number(diasAtraso) > 0)).toBe(true);

  // Paid by card, the debt is the acquirer's, and counts once in the months.
  const card = { nome: "Crédito", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, taxaAdm: 3 };
  // This method posts a receivable against the acquirer and has a fee of 3 percent.
  const { id: formaPagamentoId } = admin.records(PaymentMethodSchema).create(card);
  const { id } = await create();
  // Adds up the receivables of all months in the answer, in cents, so it doesn't matter in which
  // month the acquirer pays.
  const inAll = async () => {
    const { pagarReceberPorMes: months = [] } = await send<DashboardResponseJson>("/contas/dashboard", {});
    return months.reduce((sum, { receber }) => sum + toCents(receber), 0);
  };
  const before = await inAll();
  await send("/contas/add-pagamento", { id, pagamento: { formaPagamentoId, valor: 100 } });
  // The customer's 100.00 go and the acquirer's 97.00 come, which is a difference of −300 cents.
  // Counted twice, the sum would have risen.
  expect((await inAll()) - before).toBe(-3_00);
});

// The third column is the day on which the row falls due when the month has it. With 31, a title
// due on 28 February is followed by one on 31 March; without it, February would pull all later
// ones down to the 28th. A leap day falls on the 28th in the next year.
it.each([
  ["2026-01-31", "MENSAL", 31, "2026-02-28"],
  ["2026-02-28", "MENSAL", 31, "2026-03-31"],
  ["2026-11-30", "TRIMESTRAL", 30, "2027-02-28"],
  ["2026-12-25", "SEMANAL", 0, "2027-01-01"],
  ["2024-02-29", "ANUAL", 0, "2025-02-28"],
] as const)("after %s, %s, comes the next one on day %i", (due, period, base, next) =>
  expect(nextDue(due, period, base)).toBe(next),
);

it("continues recurring titles and pays automatic ones, once a day's work", async () => {
  // Due two months ago and limited to four times, so there are missing titles to catch up on at
  // once.
  const first = await create(
    {
      descricao: "Mensalidade do sistema",
      vencimento: startOf(addMonths(today(), -2)),
      periodicidade: "MENSAL",
      periodicidadeQuantidade: 4,
    },
    "pag",
  );
  const own = { match: { descricao: "Mensalidade do sistema" } };
  // Two runs in a row must give the same as one.
  for (let run = 0; run < 2; run++) await continueRecurring(admin);
  // Three titles are due up to today: two months ago, a month ago and now. A fourth may have been
  // made ahead, and the quantity allows no more.
  expect([3, 4]).toContain(titles(admin).count(own));
  const automatic = await create(
    { descricao: "Débito em conta", baixaAutomatica: true, formaPagamentoPadrao: { formaPagamentoId: cash.id } },
    "pag",
  );
  // Its account was deleted by an earlier version: no other one pays.
  const orphan = await create({ descricao: "Aluguel", baixaAutomatica: true }, "pag");
  // Written into the record directly, to get an account that doesn't exist into the title.
  titles(admin).update(orphan.id!, { ...orphan, formaPagamentoPadrao: { caixaId: "gone" } });
  const before = await balance();
  for (let run = 0; run < 2; run++) await settleAutomatically(admin);
  expect(await reread(orphan.id)).toMatchObject({ situacao: "PENDENTE" });
  expect(await reread(automatic.id)).toMatchObject({ situacao: "QUITADO" });
  // Only the automatic title of 100.00 was paid, and once in two runs. The orphan stays open.
  expect(await balance()).toBeCloseTo(before - 100);
  expect(first.periodicidadeOrdem).toBe(1);
  // Its copy waits for its own day: whoever has made it may not have changed it yet, or believes that it isn't stored.
  const { contas: copy } = await send<{ contas: ContasJson }>("/contas/clone", { id: automatic.id }, admin);
  // The copy keeps the wish to be paid by itself and is due, yet a run on the day it was made must
  // leave it alone.
  await settleAutomatically(admin);
  expect(await reread(copy.id)).toMatchObject({ situacao: "PENDENTE" });
});

it("a rent that comes each month goes on, where nobody says how often", async () => {
  const descricao = "Aluguel de todo mês";
  const rent = await create({ descricao, vencimento: startOf(today()), periodicidade: "MENSAL" }, "pag");
  // A monthly title without a quantity is stored as one without an end.
  expect(rent.periodicidadeIndeterminada).toBe(true);
  await continueRecurring(admin);
  // The rent of today and the next one, which is made ahead.
  expect(titles(admin).count({ match: { descricao } })).toBe(2);
  // Whoever takes that back has it end with the last one.
  const [next] = titles(admin).list({ match: { descricao, periodicidadeProximaGerada: false } });
  const ended = { ...next, periodicidadeIndeterminada: false };
  // An explicit no must survive saving, though neither title gives a quantity; otherwise the row
  // could never be ended.
  await send(`/contas/${next!.id}`, { id: next!.id, contas: ended }, admin, "PUT");
  expect((await reread(next!.id)).periodicidadeIndeterminada).toBeFalsy();
});

it("a recurring title that can't go on leaves the others theirs", async () => {
  // Keeps the expected errors out of the output and counts them below.
  const logged = vi.spyOn(console, "error").mockReturnValue();
  const rent = { vencimento: startOf("2025-01-05"), periodicidade: "MENSAL", periodicidadeQuantidade: 3 } as const;
  const descricao = "Aluguel entre faltosos";
  // A title that fails is made before the good one and another after it, so the good one is tested
  // whichever end the run starts from.
  const faulty = [];
  faulty.push(await create({ ...rent, descricao: "Sem dia" }, "pag"));
  await create({ ...rent, descricao }, "pag");
  faulty.push(await create({ ...rent, descricao: "Sem dia" }, "pag"));
  // Takes the due date away and writes to the store directly, past the checks that a request would
  // go through.
  for (const { vencimento: _, ...data } of faulty)
    admin.store.put(ContasSchema.typeName, admin.orgId, { id: data.id!, data: data as never });
  await continueRecurring(admin);
  // The good rent reaches its full three times, and each of the two others is logged once.
  expect(titles(admin).count({ match: { descricao } })).toBe(3);
  expect(logged).toHaveBeenCalledTimes(2);
  logged.mockRestore();
  // Removed, as later tests run continueRecurring over the same company and would meet them again.
  for (const { id } of faulty) titles(admin).remove(id!);
});

// The rent was due on 28 January. Moved on to 2 February, it is still January's, so February keeps
// its own on the 28th. Moved to the 20th within its month, it takes the day of the following ones
// with it.
it.each([
  ["2025-02-02", ["2025-02-02", "2025-02-28", "2025-03-28"]],
  ["2025-01-20", ["2025-01-20", "2025-02-20", "2025-03-20"]],
])("a month's rent that was moved to %s takes no other one with it", async (moved, expected) => {
  const descricao = `Aluguel até ${moved}`;
  const rent = await create(
    { descricao, vencimento: startOf("2025-01-28"), periodicidade: "MENSAL", periodicidadeQuantidade: 3 },
    "pag",
  );
  await send(`/contas/${rent.id}`, { id: rent.id, contas: { ...rent, vencimento: startOf(moved) } }, admin, "PUT");
  await continueRecurring(admin);
  const due = titles(admin).list({ match: { descricao } });
  expect(due.map(({ vencimento }) => dayOf(vencimento!)).toSorted()).toEqual(expected);
});

// The second of four titles gets 120 and the 10th. When it is changed, the third exists already
// and the fourth doesn't, so the scope has to hold for both.
it.each([
  ["SO_ESTA", ["2025-02-05 100", "2025-03-10 120", "2025-04-05 100", "2025-05-05 100"]],
  ["ESTA_E_SEGUINTES", ["2025-02-05 100", "2025-03-10 120", "2025-04-10 120", "2025-05-10 120"]],
])("a fixed account that changes for %s changes so, whichever were made already", async (alcance, expected) => {
  const descricao = `Aluguel ${alcance}`;
  const rent = { descricao, vencimento: startOf("2025-02-05"), periodicidade: "MENSAL" } as const;
  await create({ ...rent, periodicidadeQuantidade: 3 }, "pag");
  await continueRecurring(admin);
  const row = () => titles(admin).list({ match: { descricao }, orderBy: [{ fieldName: "vencimento" }] });
  // All dates lie in the past, so one run has made the three titles that the quantity allows. The
  // change starts from the second.
  const [, second, third] = row();
  // The row goes on after what is there.
  titles(admin).update(third!.id!, { ...third!, periodicidadeQuantidade: 4, periodicidadeProximaGerada: false });
  const contas = { ...second!, valor: 120, vencimento: startOf("2025-03-10") };
  await send(`/contas/${second!.id}`, { id: second!.id, contas, alcance }, admin, "PUT");
  await continueRecurring(admin);
  expect(row().map(({ vencimento, valor }) => `${dayOf(vencimento!)} ${valor}`)).toEqual(expected);
});

const row = "ESTA_E_SEGUINTES";
// Each case gives a name, the steps and the expected row. In a step, `of` is the position in the
// row, `situacao` stands for a payment and `alcance` says how far a change reaches. The rows begin
// on 10 January 2025 with 100.
it.each<[string, (ContasJson & { of: number; alcance?: string })[], string[]]>([
  [
    "moves to the 31st, though the last one made is due in February",
    [{ of: 0, vencimento: startOf("2025-01-31"), alcance: row }],
    ["01-31 100", "02-28 100", "03-31 100", "04-30 100"],
  ],
  [
    "moves, and one month's own amount stays there",
    [
      { of: 0, valor: 150, alcance: "SO_ESTA" },
      { of: 0, vencimento: startOf("2025-01-15"), alcance: row },
    ],
    ["01-15 150", "02-15 100", "03-15 100", "04-15 100"],
  ],
  [
    "changes after a month with its own terms",
    [
      { of: 1, valor: 150, vencimento: startOf("2025-02-20"), alcance: "SO_ESTA" },
      { of: 0, valor: 120, vencimento: startOf("2025-01-05"), alcance: row },
    ],
    ["01-05 120", "02-20 150", "03-05 120", "04-05 120"],
  ],
  [
    "changes after a month that is paid, and one that was changed and changed back",
    [
      { of: 1, vencimento: startOf("2025-02-20"), alcance: "SO_ESTA" },
      { of: 1, vencimento: startOf("2025-02-10"), alcance: "SO_ESTA" },
      { of: 2, situacao: "QUITADO" },
      { of: 0, valor: 120, vencimento: startOf("2025-01-05"), alcance: row },
    ],
    ["01-05 120", "02-05 120", "03-10 100", "04-05 120"],
  ],
  [
    "goes on after it was stopped by mistake",
    [
      { of: 0, periodicidade: "PERIODICIDADE_UNSPECIFIED" },
      { of: 0, periodicidade: "MENSAL" },
    ],
    ["01-10 100", "02-10 100", "03-10 100"],
  ],
])("a fixed account %s", async (name, steps, expected) => {
  // Reads the row anew on each call, sorted by its place in the row and not by date, because the
  // steps move the dates.
  const made = () => titles(admin).list({ match: { descricao: name }, orderBy: [{ fieldName: "periodicidadeOrdem" }] });
  // Puts the change on top of the title as it is stored now, like a form that has just been
  // opened.
  const save = (of: number, { alcance, ...contas }: ContasJson & { alcance?: string }) =>
    send(`/contas/${made()[of]!.id}`, { contas: { ...made()[of], ...contas }, alcance }, admin, "PUT");

  // A case that touches the third title starts with three of them, the others with two. Either way
  // the row has reached its end before the first step.
  await create({
    descricao: name,
    vencimento: startOf("2025-01-10"),
    periodicidade: "MENSAL",
    periodicidadeQuantidade: steps.some(({ of }) => of === 2) ? 3 : 2,
  });
  await continueRecurring(admin);
  for (const { of, situacao, ...change } of steps)
    if (situacao)
      await send("/contas/add-pagamento", {
        id: made()[of]!.id,
        pagamento: { valor: 100, formaPagamentoId: cash.id },
      });
    else await save(of, change);
  // It had reached its end, and continues by the number of times that any of its titles says, even after a typing error.
  for (const periodicidadeQuantidade of [1, expected.length]) await save(0, { periodicidadeQuantidade });
  // The quantity was set to 1 and then to the expected length. The missing titles are made here,
  // and must follow the changed terms rather than those of a month with its own.
  await continueRecurring(admin);
  expect(made().map(({ vencimento, valor }) => `${dayOf(vencimento!).slice(5)} ${valor}`)).toEqual(expected);
});

it("asks nobody for a debt that has passed to another customer", async () => {
  const [lia, teo] = [newPerson("Lia", "lia@x.example"), newPerson("Teo", "teo@x.example")];
  const { id } = await create({ pessoaId: lia.id, pessoaNome: "Lia" });
  // Sends the link and returns its key. The base address is needed in case the link is a relative
  // one, which URL alone would refuse.
  const link = async () => {
    const { contasList } = await send<{ contasList: ContasJson[] }>("/contas/send-payment-link", {
      ids: [id],
      channel: "email",
    });
    return new URL(contasList[0]!.checkoutUrl!, "http://x").searchParams.get("conta");
  };
  const open = (key: string | null) => outcome(send(`/public/cobranca/${key}`, {}, admin, "GET"));
  // Fetched while the debt is still Lia's; afterwards it passes to Teo.
  const former = await link();
  const contas = { ...(await reread(id)), pessoaId: teo.id, pessoaNome: "Teo" };
  await send(`/contas/${id}`, { id, contas }, admin, "PUT");
  // The entries are awaited one by one: Lia's link is dead before Teo has one, his works, and
  // making it doesn't bring hers back to life.
  expect([await open(former), await open(await link()), await open(former)]).toEqual([
    expect.stringContaining("não existe"),
    "done",
    expect.stringContaining("não existe"),
  ]);
});

// With `r` the company has received the money and signs; with `p` it has paid and the person
// signs. The text then names the other side as the one who paid.
it.each([
  ["r", /^Recebemos de Rita Prado, CPF\/CNPJ 529\.982\.247-25 a importância/, "Loja"],
  ["p", /^Recebi de Loja a importância/, "Rita Prado"],
])("who gets the money signs the receipt (%s)", (tipo, texto, assinante) =>
  expect(
    receiptData(admin, { tipo, pessoaNome: "Rita Prado", pessoaCpfCnpj: "52998224725", valor: 80.5 }),
  ).toMatchObject({ texto: expect.stringMatching(texto), assinante, recebidoPor: assinante }),
);

it("writes down each day what is owed by then, by which lists sort and add up", async () => {
  // 40 days late with a fine of 2 percent and no interest: 200 + 4 = 204, on whichever day the
  // test runs.
  const late = await create({ valor: 200, vencimento: startOf(addDays(today(), -40)), multaPercentual: 2 });
  // Sets the stored debt back to 200 without any delay, as if the daily work hadn't been done
  // since the title fell due.
  store.put(ContasSchema.typeName, "loja", {
    id: late.id!,
    data: { ...titles(admin).get(late.id!), divida: 200, diasAtraso: 0 } as JsonObject,
  });
  await renewDebts(admin);
  // The sum is taken from the stored members, so it shows that the new debt was written and not
  // merely worked out when reading.
  expect(titles(admin).sum("divida", { ids: [late.id!] })).toBe(204);
});

it("names in the mail of the day what has fallen due since the last one, as over a weekend without the system", async () => {
  admin.records(ConfigSchema).create({ nome: "Loja", financeiro: { avisoVencimentoEmail: true } }, "loja");
  admin.orgs.update("loja", { ...admin.orgs.get("loja"), email: "dona@x.example" });
  // Five days from three days ago to tomorrow, with one title for each.
  const due = [-3, -2, -1, 0, 1].map((days) => addDays(today(), days));
  const made = await Promise.all(due.map((day) => create({ vencimento: startOf(day), valor: 77_000 })));
  // The second argument is the day of the last mail. What fell due on that day was told then, so
  // the new mail begins with the day after and ends with today.
  tellDue(admin, due[0]);
  const [{ text }] = mailsTo(store, "dona@x.example");
  // The comma after the number matters: without it, number 12 would also be found in number 123.
  const named = made.map(({ numero }) => text.includes(`nº ${numero},`));
  expect(named).toEqual([false, true, true, true, false]);
});

it("sends a customer the consumption of the last period once", async () => {
  const customer = newPerson("Frota Azul", "frota@x.example");
  const house = admin.records(PaymentMethodSchema).create({ nome: "Convênio", tipoPagamento: "CREDIARIO" });
  const agreement = admin.records(ConvenioSchema).create({
    pessoaId: customer.id,
    pessoaNome: customer.name,
    formaPagamentoId: house.id,
    ativo: true,
    envioConsumo: 2,
    envioConsumoPeriodo: "SEMANAL",
    envioConsumoEmail: true,
    envioConsumoWhatsapp: true,
  });
  // 20 December 2026 is a Sunday, so its week isn't over and the one before is taken. From Monday
  // on, it is the week that ended on that Sunday. On 1 January the month is December.
  expect([
    lastPeriod("SEMANAL", "2026-12-20"),
    lastPeriod("SEMANAL", "2026-12-21"),
    lastPeriod("MENSAL", "2027-01-01"),
  ]).toEqual([
    ["2026-12-07", "2026-12-13"],
    ["2026-12-14", "2026-12-20"],
    ["2026-12-01", "2026-12-31"],
  ]);
  const [monday] = lastPeriod("SEMANAL", today());
  // The first two amounts lie on the Monday and the Sunday of the last period, the third on the
  // Monday after. So 200 + 150.50 count, and 99 must not.
  for (const [valor, day] of [
    [200, monday],
    [150.5, addDays(monday, 6)],
    [99, addDays(monday, 7)],
  ] as const) {
    // Stored directly, as the sales need creation dates in the past. The description contains
    // angle brackets, to see how the mail writes them.
    keepTitle(new Context(store, { orgId: "loja" }), {
      tipo: "rec",
      valor,
      createdAt: startOf(day),
      vencimento: startOf(day),
      pessoaId: customer.id,
      formaPagamentoPadrao: { formaPagamentoId: house.id },
      descricao: "Diesel <S10>",
    });
  }
  const sent = () => admin.records(MessageSchema).list({ match: { documentId: agreement.id } });
  // The only WhatsApp is the official one, which has no approved text for this.
  const contacts = [{ ...customer.contacts![0], phone: "31988887777" }];
  admin.records(PersonSchema).update(customer.id!, { ...customer, contacts });
  const status = "INTEGRATION_STATUS_CONNECTED" as const;
  const { id = "" } = admin
    .records(IntegrationSchema)
    .create({ name: "Oficial", channel: "CHANNEL_WHATSAPP_OFFICIAL", status });
  // WhatsApp is asked for too but can't be sent by the official channel, so this run leaves a
  // message for the administrator.
  await sendConsumption(admin);
  admin.records(IntegrationSchema).remove(id);
  expect(inboxOf(admin, "loja.admin").at(-1)!.title).toBe("O consumo de Frota Azul não saiu");
  // Runs again without the integration. After both runs there is a single message for the
  // agreement, so the customer doesn't get the same period twice.
  await sendConsumption(admin);
  expect(sent()).toHaveLength(1);
  // The one message went to the mail address. It has the total of 350.50, and the brackets of the
  // description are escaped. The flag `s` lets the pattern run across line breaks.
  expect(sent()[0]).toMatchObject({
    participantIds: ["frota@x.example"],
    content: expect.stringMatching(/R\$\s350,50.*Diesel &#60;S10&#62; · R\$\s200,00<br>/s),
  });
});

// Has to stay last: it checks the money of the whole company after the payments, merges,
// cancellations and imports above.
it("leaves books that add up", () => expect(moneyFaults(admin)).toEqual([]));
