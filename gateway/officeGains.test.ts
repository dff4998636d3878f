/** What whoever enters and pays bills could keep for himself stands by his name in the owner's word of the week. */
import "./core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { newConfig } from "../src/core/config/model.ts";
import { memberOf } from "./core/access/companies.ts";
import type { Context } from "./core/context.ts";
import { tellWeek } from "./core/weekWord.ts";
import { inboxOf } from "./core/notifications.ts";
import { postMovement } from "./modules/cash/shared/movements.ts";
import { makeWholeCompanies, type TestCompanies } from "./core/testCompanies.ts";
import { makeTitles } from "./modules/titles/shared/titles.ts";

const actions = ["consulta", "cria", "altera", "baixa"];
/**
 * The two areas that get `exclui` are `contas_receber` and `movimento_caixa`; `contas_pagar` does
 * not, so a test that had this user delete a bill to pay would need another right here.
 */
const rights = [
  ...["contas_pagar", "contas_receber", "movimento_caixa"].flatMap((area) =>
    actions.map((action) => `financeiro.${area}.${action}`),
  ),
  ...actions.map((action) => `cadastros.pessoa.${action}`),
  ...["contas_receber", "movimento_caixa"].map((area) => `financeiro.${area}.exclui`),
  ...["conciliacao", "caixa"].flatMap((area) => [`financeiro.${area}.consulta`, `financeiro.${area}.altera`]),
  ...["consulta", "altera", "aceita"].map((action) => `financeiro.fechamento_caixa.${action}`),
  // Many an office draws up the income statement.
  "financeiro.dre.consulta",
];

/**
 * One company, its records and its clock serve all the tests in turn. What a test pays or enters
 * stays on record for the next, so each brings its own accounts and mostly its own payees; a name
 * used again could already count as a usual one.
 */
let shop: TestCompanies;
let boss: Context;
let office: Context;
// Faking `Date` alone leaves the real timers running, so awaited work that needs a timeout still
// finishes, while the date moves just when a test sets it.
beforeAll(async () => {
  // The weeks go on from one test to the next.
  vi.useFakeTimers({ toFake: ["Date"] });
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  boss = shop.as("loja.admin");
  const permissions = Object.fromEntries(rights.map((right) => [right, {}]));
  // The group's id, "office", is what `groupId` refers to when the user is created below; change
  // both together.
  boss.records(UserGroupSchema).create({ name: "Financeiro", permissions }, "office");
  const user = { name: "Fábio", email: "fabio@x.example", username: "fabio", defaultOrgId: "loja" };
  // `groupId` is spread over what `memberOf` gives for "sales", so it wins over any group set
  // there.
  shop.system.users.create({ ...user, orgs: { loja: { ...memberOf("loja", "sales"), groupId: "office" } } }, "fabio");
  office = shop.as("fabio");
  const cash = { nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true };
  boss.records(PaymentMethodSchema).create(cash, "cash");
  boss.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "pix");
});
afterAll(() => {
  vi.useRealTimers();
  return shop.close();
});

/**
 * Acts as Fábio. What the owner or a cashier does goes through `shop.call` with their own context,
 * and this split decides whose name the weekly word is expected to show.
 */
const post = <T>(path: string, body: object, verb = "POST") => shop.call<T>(office, verb, path, body);

/** What the owner reads a week later. */
async function wordOfWeek(): Promise<string> {
  // Each call moves the shared clock seven days on and leaves it there. Whatever a test does after
  // a call therefore falls into the next week, and two calls in a row would leave the second week
  // empty.
  vi.setSystemTime(Date.now() + 7 * 86_400_000);
  // Taken after the clock has moved, so words of earlier weeks, still in the inbox, are older and
  // are passed over. ISO strings in UTC sort by time, which makes the plain string comparison
  // valid. When nothing was told, the result is an empty string, which the quiet cases check for.
  const now = new Date().toISOString();
  await tellWeek(boss);
  const words = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
  return words.find(({ createdAt = "" }) => createdAt >= now)?.body ?? "";
}

/**
 * The owner enters these debts, due at once, so that lowering them is Fábio's part alone. `more`
 * is spread last and can replace any of the defaults.
 */
async function titleOf(valor: number, more: ContasJson = {}): Promise<string> {
  const vencimento = new Date().toISOString();
  const contas = { descricao: "Conserto", pessoaNome: "Ana", valor, vencimento, ...more };
  const answer = await shop.call<{ contas: ContasJson }>(boss, "POST", "/contas", { contas, tipo: "rec" });
  return answer.contas.id!;
}

it("a customer's debt that somebody lowers before it is paid, whichever way", async () => {
  // Four equal debts, one for each way of lowering: edited alone, edited jointly, discounted, and
  // merged into a new one.
  const [typed, joint, discounted, merged] = [
    await titleOf(500),
    await titleOf(500),
    await titleOf(500),
    await titleOf(500),
  ];
  // The mask is built from the keys given, so a field left out of `contas` is not named for
  // change.
  const change = (id: string, contas: ContasJson) =>
    post(`/contas/${id}`, { id, contas, updateMask: { paths: Object.keys(contas) } }, "PUT");
  await change(typed, { valor: 400 });
  await post("/contas/alteracao-conjunta", {
    tipo: "rec",
    listContasRequest: { ids: [joint] },
    alteracao: { valor: 390 },
  });
  await change(discounted, { descontoDiaValor: 120 });
  await post("/contas/mescla", { ids: [merged], parcelas: 1, vencimento: new Date().toISOString(), valor: 370 });
  // 500 − 400 = 100, 500 − 390 = 110, the discount of 120 and 500 − 370 = 130 make 460. `\s`
  // stands before the number because currency formatting puts a no-break space there, and the `m`
  // flag lets `^` match at the start of a line within the word.
  expect(await wordOfWeek()).toMatch(/^A menos em dívidas de clientes: Fábio R\$\s460,00 \(/m);
  // Nobody would ask for these any more.
  await change(await titleOf(200), { pessoaNome: "Zé Ninguém" });
  await change(await titleOf(300), { vencimento: "2040-01-10T03:00:00Z" });
  await change(await titleOf(400), { baixaAutomatica: true });
  // A delay of thirty days is the contrast to the year 2040 above: its 800 must stay out of the
  // sum expected below.
  await change(await titleOf(800), { vencimento: new Date(Date.now() + 30 * 86_400_000).toISOString() });
  const vencimento = "2040-01-10T03:00:00Z";
  // No `valor` is sent, so here the far due date is what matters, not a lower amount.
  await post("/contas/mescla", { ids: [await titleOf(500)], parcelas: 1, vencimento });
  // The debts count in full: 200 + 300 + 400 + 500 = 1,400. Had the 800 put off by a month counted
  // too, it would be 2,200.
  expect(await wordOfWeek()).toMatch(/^A menos em dívidas de clientes: Fábio R\$\s1\.400,00 \(/m);
});

it("money that leaves without a supplier's paper, with what it is said to be for, and a bill that is paid twice", async () => {
  const accounts = boss.records(CaixaSchema);
  const { id: caixa } = accounts.create({ nome: "Cofre", tipo: "TIPO_CAIXA_DINHEIRO" });
  const { id: pessoaId } = boss.records(PersonSchema).create({ name: "Imobiliária Central" });
  // A plain cash exit (`operacao: "d"`) that names no person, so the description is all there is
  // to recognise it by.
  const leave = (descricao: string, valor: number) =>
    post("/movimento-caixa", { movimentoCaixa: { caixa, valor, operacao: "d", tipoPagamento: "PIX", descricao } });
  // Fábio both enters the bill and pays it in full. The due date is the moment of the call unless
  // `bill` brings one, so rents paid in different months have different due dates.
  const pay = async (bill: ContasJson) => {
    const contas = { vencimento: new Date().toISOString(), ...bill };
    const { id } = (await post<{ contas: ContasJson }>("/contas", { contas, tipo: "pag" })).contas;
    const pagamento = { formaPagamentoId: "pix", caixaId: caixa, valor: bill.valor };
    await post("/contas/add-pagamento", { id, pagamento, withdrawnBefore: false });
  };
  const rent = { descricao: "Aluguel", pessoaId, pessoaNome: "Imobiliária Central", valor: 4200 };
  await leave("Material de limpeza 03/2027", 150);
  await pay(rent);
  // 150 + 4,200 = 4,350. The month is cut from the quoted description, which lets next month's
  // "04/2027" be recognised as the same expense.
  expect(await wordOfWeek()).toMatch(
    /^Em saídas sem nota do fornecedor: Fábio R\$\s4\.350,00 \("Material de limpeza", "Imobiliária Central"\)$/m,
  );
  // With the seven days already added by `wordOfWeek`, 28 days lie between the two payments, as
  // with a monthly bill.
  vi.setSystemTime(Date.now() + 21 * 86_400_000);
  await leave("Material de limpeza 04/2027", 160);
  await pay(rent);
  // Same purpose and same payee a month later: 160 instead of 150 is close enough to pass, and the
  // rent is unchanged.
  expect(await wordOfWeek()).not.toMatch("saídas");
  vi.setSystemTime(Date.now() + 21 * 86_400_000);
  await pay(rent);
  await pay(rent);
  // One rent would have passed as in the month before. The second makes both count, 2 × 4,200 =
  // 8,400, and marks the payee with "de novo".
  expect(await wordOfWeek()).toMatch(/Fábio R\$\s8\.400,00 \("Imobiliária Central, de novo"/);
});

it("small things are news when they add up to more than usual, and a usual payee stands beside no new one", async () => {
  const { id: caixa } = boss.records(CaixaSchema).create({ nome: "Troco", tipo: "TIPO_CAIXA_DINHEIRO" });
  // Posts one cash exit per entry, ends the week, and returns what follows the colon in the line
  // on exits, with no-break spaces made plain so that whole strings can be compared. A week
  // without that line gives an empty string.
  const wordAfter = async (exits: Record<string, number>) => {
    for (const [descricao, valor] of Object.entries(exits))
      await post("/movimento-caixa", {
        movimentoCaixa: { caixa, valor, operacao: "d", tipoPagamento: "DINHEIRO", descricao },
      });
    return /saídas.*: (.*)/.exec(await wordOfWeek())?.[1]?.replace(/\s/g, " ") ?? "";
  };
  // 40 + 50 = 90 stays untold.
  expect(await wordAfter({ Padaria: 40, Chaveiro: 50 })).toBe("");
  // 150 + 60 + 50 = 260 is told, with Padaria among the names although it was paid the week
  // before: a payment that went untold has not made it a usual payee.
  expect(await wordAfter({ Diarista: 150, Padaria: 60, Pilhas: 50 })).toBe(
    'Fábio R$ 260,00 ("Diarista", "Padaria", "Pilhas")',
  );
  // Diarista was told last week and is now usual. What remains is 70 + 90 = 160, which is not
  // enough for a line.
  expect(await wordAfter({ Diarista: 150, Xerox: 70, Gás: 90 })).toBe("");
  // Just the 300 is told: the usual Diarista is left out, and so is the small Correio of 60, which
  // does not ride along with the large one.
  expect(await wordAfter({ Diarista: 150, Pintor: 300, Correio: 60 })).toBe('Fábio R$ 300,00 ("Pintor")');
  // No single exit reaches 100, yet 3 × 95 = 285 together is news.
  expect(await wordAfter({ Lanche: 95, Tomada: 95, Vassoura: 95 })).toBe(
    'Fábio R$ 285,00 ("Lanche", "Tomada", "Vassoura")',
  );
});

it("a bill that is paid once more in the next week, though its payee is known", async () => {
  const { id: caixa } = boss.records(CaixaSchema).create({ nome: "Conta", tipo: "TIPO_CAIXA_BANCO" });
  const { id: pessoaId } = boss.records(PersonSchema).create({ name: "Contábil Souza" });
  // Fixed once, outside the closure, so both bills agree in payee, amount and due date. That sets
  // them apart from a monthly fee, which would fall due on another day.
  const vencimento = new Date(Date.now() + 3 * 86_400_000).toISOString();
  const wordAfterPaying = async () => {
    const contas = { descricao: "Honorários", pessoaId, pessoaNome: "Contábil Souza", valor: 890, vencimento };
    const { id } = (await post<{ contas: ContasJson }>("/contas", { contas, tipo: "pag" })).contas;
    const pagamento = { formaPagamentoId: "pix", caixaId: caixa, valor: 890 };
    await post("/contas/add-pagamento", { id, pagamento, withdrawnBefore: false });
    return wordOfWeek();
  };
  expect(await wordAfterPaying()).toMatch(/Fábio R\$\s890,00 \("Contábil Souza"\)/);
  // The payee was told a week ago, so without the check for a repeated bill this second 890 would
  // pass as usual.
  expect(await wordAfterPaying()).toMatch(/Fábio R\$\s890,00 \("Contábil Souza, de novo"\)/);
});

it("another way to pay a supplier, in his record or in his bill, unless he was paid there before", async () => {
  const people = boss.records(PersonSchema);
  const { id: pessoaId = "" } = people.create({ name: "Torrefação Sul", contacts: [{ phone: "(31) 98888-1000" }] });
  const bill = (obs: string) => {
    const contas = { descricao: "Café torrado", pessoaId, pessoaNome: "Torrefação Sul", valor: 900, obs };
    const vencimento = new Date().toISOString();
    return post<{ contas: ContasJson }>("/contas", { contas: { ...contas, vencimento }, tipo: "pag" });
  };
  // The same number as in the supplier's record, written without brackets. It must be compared by
  // its digits, or this bill would be reported.
  await bill("Pix: 31 98888-1000");
  expect(await wordOfWeek()).toBe("");
  const { id = "" } = (await bill("Pedido 4512")).contas;
  const obs = "Nova chave Pix: 11 98877-1234";
  // The same new key goes into the bill and then into the supplier's record, and each change must
  // give its own line in the word.
  await post(`/contas/${id}`, { id, contas: { obs }, updateMask: { paths: ["obs"] } }, "PUT");
  await post(`/pessoas/${pessoaId}`, { id: pessoaId, person: { obs }, updateMask: { paths: ["obs"] } }, "PUT");
  const word = await wordOfWeek();
  expect(word).toMatch(/Fábio mudou onde se paga 1 conta \(.*11 98877-1234/);
  expect(word).toMatch(/Fábio mudou o cadastro de Torrefação Sul, que recebe da empresa \(.*11 98877-1234/);
});

it("nor does he hide behind another record of the supplier, or another phone in it", async () => {
  const people = boss.records(PersonSchema);
  const phoned = (phone: string) => ({ name: "Laticínio Serra", contacts: [{ phone }] });
  // Two records with the same name and different phones: the name alone cannot tell which of them
  // is to be paid.
  const [real, twin] = [people.create(phoned("(31) 98888-2000")), people.create(phoned("(31) 96666-5555"))];
  const contas = { descricao: "Queijo", pessoaId: real.id, pessoaNome: real.name, valor: 1139.84 };
  const vencimento = new Date().toISOString();
  const { id } = (await post<{ contas: ContasJson }>("/contas", { contas: { ...contas, vencimento }, tipo: "pag" }))
    .contas;
  await post(`/contas/${id}`, { id, contas: { pessoaId: twin.id }, updateMask: { paths: ["pessoaId"] } }, "PUT");
  // Putting the bill back does not wipe out the first move. There are just two bills in this test,
  // yet the word counts 3.
  await post(`/contas/${id}`, { id, contas: { pessoaId: real.id }, updateMask: { paths: ["pessoaId"] } }, "PUT");
  const person = { contacts: [{ phone: "(11) 97777-0000" }] };
  await post(`/pessoas/${real.id}`, { id: real.id, person, updateMask: { paths: ["contacts"] } }, "PUT");
  // A third record, its name without the accent and with "Ltda" added, is still taken for the same
  // supplier.
  await post("/contas", {
    contas: { ...contas, pessoaId: people.create({ name: "Laticinio Serra Ltda" }).id, vencimento },
    tipo: "pag",
  });
  const word = await wordOfWeek();
  expect(word).toMatch(/Fábio mudou onde se paga 3 contas \(.*Laticínio Serra → Laticínio Serra, de outro cadastro/);
  expect(word).toMatch(/Laticínio Serra: \(31\) 98888-2000 → \(11\) 97777-0000/);
});

it("what the bank has paid and he ignores, and what he deletes or lowers though it had come", async () => {
  const accounts = boss.records(CaixaSchema);
  const account = (nome: string, saldoInicial = 0) =>
    shop.call<{ caixa: CaixaJson }>(boss, "POST", "/caixas", {
      caixa: { nome, tipo: "TIPO_CAIXA_BANCO", saldoInicial },
    });
  const [bank, savings] = [(await account("Banco")).caixa.id!, (await account("Poupança", 1000)).caixa.id!];
  const line = async (caixaId: string, valor: number, descricao: string) => {
    const extratoLancamento = { caixaId, valor, descricao, data: new Date().toISOString() };
    const made = await shop.call<{ extratoLancamento: { id: string } }>(boss, "POST", "/conciliacao", {
      extratoLancamento,
    });
    return made.extratoLancamento.id;
  };
  // The counterpart of the −5,000 in the other account. Together they are a transfer between the
  // company's own accounts, so ignoring that line costs nothing.
  await line(savings, 5000, "TRANSFERENCIA RECEBIDA");
  const lancamentoIds = [await line(bank, -5000, "TRANSFERENCIA"), await line(bank, -870, "PIX ENVIADO FABIO LINS")];
  await post("/conciliacao/ignorar", { lancamentoIds, motivo: "Pago em dinheiro" });
  const movimentoCaixa = { caixa: savings, valor: 320, operacao: "c", tipoPagamento: "PIX", descricao: "Sucata" };
  const scrap = await shop.call<{ movimentoCaixa: { id: string } }>(boss, "POST", "/movimento-caixa", {
    movimentoCaixa,
  });
  const debt = await titleOf(410);
  await post(`/movimento-caixa/${scrap.movimentoCaixa.id}`, {}, "DELETE");
  await post(`/contas/${debt}`, {}, "DELETE");
  // The whole record is sent, but the mask limits the change to the opening balance, lowered from
  // 1,000 to 350.
  const caixa = { ...accounts.get(savings), saldoInicial: 350 };
  await post(`/caixas/${savings}`, { id: savings, caixa, updateMask: { paths: ["saldoInicial"] } }, "PUT");
  const word = await wordOfWeek();
  // 870 ignored + 320 deleted + (1,000 − 350) = 1,840; the transfer of 5,000 is absent. The
  // deleted debt of 410 has its own line, checked next.
  expect(word).toMatch(
    /sem nota do fornecedor: Fábio R\$\s1\.840,00 \("PIX ENVIADO FABIO LINS", "Excluído: Sucata", "Saldo/,
  );
  expect(word).toMatch(/^A menos em dívidas de clientes: Fábio R\$\s410,00 \(/m);
});

it("what he pays beyond a supplier's note, whose bill he has raised, but not one instalment in place of another", async () => {
  const { id: caixaId } = boss.records(CaixaSchema).create({ nome: "Compras", tipo: "TIPO_CAIXA_BANCO" });
  const { id: pessoaId } = boss.records(PersonSchema).create({ name: "Tecidos Sul" });
  const wordAfterPaying = async (origemId: string, ...amounts: number[]) => {
    const bill = {
      descricao: "Compra",
      pessoaId,
      pessoaNome: "Tecidos Sul",
      valor: 2000,
      vencimento: "2027-12-01T03:00:00Z",
    };
    // Two instalments of one purchase note, 2,000 each. `origemId` keeps the notes of the two
    // calls apart, so each is weighed against its own total of 4,000.
    const made = makeTitles(boss, { tipo: "pag", origem: "NFE_ENTRADA", origemId }, [
      { ...bill, key: "1" },
      { ...bill, key: "2" },
    ]);
    for (const [index, valor] of amounts.entries()) {
      const { id } = made[index]!;
      // The bill is raised before it is paid, so the payment equals the bill and the excess shows
      // only against the note.
      await post(`/contas/${id}`, { id, contas: { valor }, updateMask: { paths: ["valor"] } }, "PUT");
      const pagamento = { formaPagamentoId: "pix", caixaId, valor };
      await post("/contas/add-pagamento", { id, pagamento, withdrawnBefore: false });
    }
    return wordOfWeek();
  };
  // 2,500 + 1,500 = 4,000, just what the note says; money moved between instalments is no gain. In
  // the next call 2,000 + 2,300 = 4,300, so 300 is told.
  expect(await wordAfterPaying("moved", 2500, 1500)).not.toMatch("Tecidos Sul");
  expect(await wordAfterPaying("raised", 2000, 2300)).toMatch(/Fábio R\$\s300,00 \("Tecidos Sul"\)/);
});

it("what a bank line has paid beyond the bill with which he matches it", async () => {
  const { id: caixaId } = boss.records(CaixaSchema).create({ nome: "Giro", tipo: "TIPO_CAIXA_BANCO" });
  const { id: pessoaId } = boss.records(PersonSchema).create({ name: "Energia do Vale" });
  const data = new Date().toISOString();
  const contas = { descricao: "Conta de luz", pessoaId, pessoaNome: "Energia do Vale", valor: 700, vencimento: data };
  await shop.call(boss, "POST", "/contas", { contas, tipo: "pag" });
  const extratoLancamento = { caixaId, valor: -1000, descricao: "PIX ENVIADO ENERGIA DO VALE", data };
  const { id: lancamentoId } = (
    await shop.call<{ extratoLancamento: { id: string } }>(boss, "POST", "/conciliacao", { extratoLancamento })
  ).extratoLancamento;
  await post("/conciliacao/lancar", { lancamentoId, descricao: "Reparo", mesmoDinheiro: "SIM" });
  // The sum is the whole 1,000 of the bank line, not the 300 by which it exceeds the owner's bill
  // of 700.
  expect(await wordOfWeek()).toMatch(/Fábio R\$\s1\.000,00 \(.*"Reparo"/);
});

it("whoever lowers what a cashier has counted, who hears of it at once", async () => {
  const config = newConfig();
  const vendas = { ...config.vendas, caixaPorUsuario: true };
  boss.records(ConfigSchema).create({ ...config, nome: "Loja", vendas } as ConfigJson, "loja");
  const user = { name: "Camila", email: "camila@x.example", username: "camila", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, "camila");
  const camila = shop.as("camila");
  await shop.call(camila, "POST", "/fechamento-caixa/abertura", { valor: 796 });
  const { fechamentoCaixa } = await shop.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
    camila,
    "POST",
    "/fechamento-caixa/rapido",
    { dinheiro: 800 },
  );
  const [line] = fechamentoCaixa.apuracoes!;
  // Kept for the whole test: `lower` sends the same closing and line ids again in later weeks, so
  // each new count starts from the one before.
  const change = { fechamentoCaixaId: fechamentoCaixa.id, id: line!.id, updateMask: { paths: ["informado"] } };
  await post("/fechamento-caixa/apuracao", { ...change, apuracao: { informado: 650 } }, "PUT");
  // Checked before the week is told, and by equality on the whole list: Camila must have exactly
  // this one notice by now.
  expect(inboxOf(boss, "camila").map(({ body }) => body)).toEqual([expect.stringMatching(/800,00 → R\$\s650,00/)]);
  expect(await wordOfWeek()).toMatch(
    /Fábio baixou a contagem do fechamento .*Camila, Dinheiro: R\$\s800,00 → R\$\s650,00/,
  );
  // What was sold after her count could have gone home, if only the usual change lies there in the morning.
  const sale = { source: "PEDIDO", sourceId: "late", key: "late", descricao: "Venda" } as const;
  // The amount is in cents here, 210_00 for R$ 210,00, whereas the routes above and below take
  // reais.
  postMovement(camila, { ...sale, amount: 210_00 });
  vi.setSystemTime(Date.now() + 86_400_000);
  await shop.call(camila, "POST", "/fechamento-caixa/abertura", { valor: 210 });
  expect(await wordOfWeek()).toMatch(/contado depois como troco: Camila R\$\s210,00/);
  // A note counted twice is worth no line, but some of them are.
  const lower = (informado: number) =>
    post("/fechamento-caixa/apuracao", { ...change, apuracao: { informado } }, "PUT");
  await lower(630);
  // 650 → 630 is a drop of 20, and a single one of that size leaves the whole word empty.
  expect(await wordOfWeek()).toBe("");
  // Awaited one by one, as each step starts from the last: 630 → 610 → 590 → 575. No drop exceeds
  // the 20 that went untold, so it is their number in one week that makes the news.
  for (const informado of [610, 590, 575]) await lower(informado);
  expect(await wordOfWeek()).toMatch(/Fábio baixou a contagem de caixas 3 vezes \(.*590,00 → R\$\s575,00/);
});
