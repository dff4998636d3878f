/*
 * Drives bank reconciliation from end to end: statement files are built as text and sent to the
 * import route, and their lines are then matched, launched, ignored or undone while balances and
 * titles are checked. Many tests share one company, user and bank account and run in order, so
 * some need the list of pending lines to be empty when they start. That is why amounts differ from
 * test to test, balances are compared with a `before`, and several tests end by ignoring lines or
 * removing titles. Others create accounts of their own, or call `readStatements` directly and
 * store nothing. Movements and balances are whole cents (571_10), while titles, lines and answers
 * carry reais (571.1).
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type {
  ConciliarResponseJson,
  ExtratoLancamentoJson,
  ImportarExtratoResponseJson,
  LancarResponseJson,
  ResumoResponseJson,
  SugestaoJson,
} from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { cancelPayment, keepTitle, makeTitles, titles } from "../titles/shared/titles.ts";
import { balanceOf } from "./shared/balances.ts";
import { postMovement } from "./shared/movements.ts";
import { readStatements } from "./statement/statementFile.ts";

let shop: TestCompanies;
let ana: Context;
let bank: string;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // The account number has punctuation here, while `ofx` writes 0258831 by default. Both must
  // count as the same account, so the import has to compare them without dots, dash and leading
  // zeros.
  bank = ana.records(CaixaSchema).create({ nome: "Banco", tipoMoeda: "BRL", bankAccount: { account: "25.883-1" } }).id!;
});
afterAll(() => shop.close());

/**
 * Gives a calendar day as YYYY-MM-DD, counted back from now. A negative count lies ahead:
 * `ago(-1)` is tomorrow. Relative days keep the distance between a line, a payment and a due date
 * the same whenever the tests run.
 */
const ago = (days: number) => dayOf(new Date(Date.now() - days * 86_400_000));
const post = <T>(path: string, body: object) => shop.call<T>(ana, "POST", `/conciliacao/${path}`, body);
/**
 * Each row becomes one transaction at noon in the -3 zone, with the day's dashes taken out, so
 * 2026-12-05 is written 20261205120000. The amount goes in as given, which lets a test write a
 * decimal comma or a point. An empty `account` makes a file that names no account, as accounts
 * without a bank number need.
 */
const ofx = (rows: [days: number, amount: string, memo: string, id: string][], account = "0258831") =>
  `OFXHEADER:100\r\n<OFX><BANKACCTFROM><ACCTID>${account}</BANKACCTFROM><BANKTRANLIST>` +
  rows
    .map(
      ([days, amount, memo, id]) =>
        `<STMTTRN><TRNTYPE>OTHER<DTPOSTED>${ago(days).replaceAll("-", "")}120000[-3:BRT]<TRNAMT>${amount}<FITID>${id}<MEMO>${memo}</STMTTRN>`,
    )
    .join("\r\n") +
  `</BANKTRANLIST></OFX>`;
/**
 * The text is turned into Latin-1 bytes before base64, so an accented letter as in "MARÍLIA" is
 * one byte. The reader has to recognise that encoding for names to be compared properly.
 */
const send = (text: string) =>
  post<ImportarExtratoResponseJson>("importar", {
    caixaId: bank,
    arquivo: Buffer.from(text, "latin1").toString("base64"),
  });
/**
 * The filter holds the situation and no account, so lines of every account in the shop come back.
 * Tests with a second account therefore filter by `caixaId`, and those that take the first entry
 * rely on nothing else being pending.
 */
const list = (situacao: string) =>
  post<{ extratoLancamentoList: ExtratoLancamentoJson[] }>("list", {
    filter: { conditions: [{ fieldName: "situacao", value: situacao }] },
  }).then((answer) => answer.extratoLancamentoList);
const suggest = () =>
  post<{ sugestoes: SugestaoJson[] }>("sugerir", { caixaId: bank }).then(({ sugestoes }) => sugestoes);
/**
 * Passes on the movement or the title of a proposal, whichever it has, and drops its other fields.
 * A test that needs the proposed payment method to be sent as well has to post to "conciliar"
 * itself.
 */
const accept = ({ lancamentoId, movimentoCaixaId, contaId }: SugestaoJson) =>
  post<ConciliarResponseJson>("conciliar", { itens: [{ lancamentoId, movimentoCaixaId, contaId }] });
const balance = () => balanceOf(ana, bank);

it("matches a statement, undoes it and matches it again without moving the balance", async () => {
  // This opening money is nine days old, before any line of the statement and before the period
  // that the summary is asked for below. It has to be counted in the balance all the same.
  postMovement(ana, {
    account: bank,
    amount: 1000_00,
    source: "MANUAL",
    sourceId: "a",
    key: "a",
    createdAt: `${ago(9)}T12:00:00-03:00`,
    descricao: "Saldo",
  });
  // Entered on the same day and with the same amount as the TED line below, so the import can
  // match the two without asking. It is the one line counted in `conciliados`.
  postMovement(ana, {
    account: bank,
    amount: 500_00,
    source: "MANUAL",
    sourceId: "b",
    key: "b",
    createdAt: `${ago(3)}T15:00:00-03:00`,
    descricao: "Transferência",
  });
  const [due] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "1" }, [
    {
      key: "1",
      descricao: "Encomenda",
      valor: 307,
      vencimento: new Date(`${ago(2)}T00:00:00-03:00`).toISOString(),
      pessoaNome: "Marília Prado",
    },
  ]);
  makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: "2" }, [
    { key: "1", descricao: "Aluguel", valor: 1200, vencimento: new Date(`${ago(2)}T00:00:00-03:00`).toISOString() },
  ]);
  // The bank's id "2" stands on two different transactions, and one amount has a decimal comma.
  // All four lines must still be stored, so an id alone can't decide what is a duplicate.
  const file = ofx([
    [2, "307.00", "PIX MARÍLIA PRADO", "1"],
    [2, "-1200,00", "ALUGUEL", "2"],
    [3, "500.00", "TED", "2"],
    [1, "-35.90", "TARIFA PACOTE", "4"],
  ]);
  // A file that names a foreign account is refused, and the message tells which one. This is tried
  // first, while nothing is stored yet, so the counts of the next import would show if anything
  // had slipped in.
  expect(await outcome(send(ofx([], "99999")))).toContain("conta 99999");
  expect(await send(file)).toMatchObject({ importados: "4", duplicados: "0", conciliados: "1", origem: "ORIGEM_OFX" });
  const imported = await send(file);
  expect([imported.duplicados, imported.total]).toEqual(["4", "4"]);

  const proposals = await suggest();
  // `toSorted` without a comparer orders numbers as text, which puts "-1200" before "307". The TED
  // is missing because it is matched already, and the bank fee because nothing in the books has
  // its amount.
  expect(proposals.map(({ valor }) => valor).toSorted()).toEqual([-1200, 307]);
  for (const proposal of proposals) expect(await accept(proposal)).toMatchObject({ conciliados: "1" });
  // With the transfer matched on import and both proposals accepted, the fee is the only line left
  // pending, so the first entry is safe to take.
  const [fee] = await list("PENDENTE");
  await post("lancar", { lancamentoId: fee.id, descricao: "Tarifa" });
  // 1000.00 + 500.00 were there before; 307.00 comes in, 1200.00 and 35.90 go out, which leaves
  // 571.10. The transfer of 500.00 must not be added again, since its line was matched with the
  // movement that already existed.
  expect(balance()).toBe(571_10);
  const period = {
    caixaId: bank,
    dataInicial: new Date(`${ago(5)}T00:00:00-03:00`).toISOString(),
    dataFinal: new Date().toISOString(),
  };
  expect(await post<ResumoResponseJson>("resumo", period)).toMatchObject({
    saldoBanco: 571.1,
    saldoSistema: 571.1,
    conciliados: 4,
  });

  const done = await list("CONCILIADO");
  // Undoing a match only parts the line from its movement. The title stays paid, so all four lines
  // now have a counterpart in the books and get a proposal, the fee included.
  await post("desconciliar", { lancamentoIds: done.map(({ id }) => id) });
  expect(titles(ana).get(due.id!).situacao).toBe("QUITADO");
  const again = await suggest();
  expect(again).toHaveLength(4);
  for (const proposal of again.filter(({ valor }) => valor !== -35.9))
    expect(await accept(proposal)).toMatchObject({ conciliados: "1" });
  // The fee is launched again instead of accepting its proposal. The balance stays at 571.10,
  // which shows that the movement of the first launch is used again and no second 35.90 is taken
  // off.
  await post("lancar", { lancamentoId: fee.id, descricao: "Tarifa" });
  expect([balance(), (await list("CONCILIADO")).length]).toEqual([571_10, 4]);

  // Whoever takes the payment back where the title is leaves money at the bank that waits for its reason.
  cancelPayment(ana, due.id!, titles(ana).get(due.id!).pagamentos![0].id!, "Outro cliente");
  expect((await list("PENDENTE")).map(({ valor }) => valor)).toEqual([307]);
  // Since the payment is cancelled there is no movement to match, so the proposal points to the
  // title once more. Accepting it pays the title anew and brings the balance back to 571.10.
  const [open] = await suggest();
  await accept(open);
  expect([balance(), open.contaId, (await list("PENDENTE")).length]).toEqual([571_10, due.id, 0]);
});

it("takes the same lines in another format once, and money that was typed into another account is not there twice", async () => {
  const before = balance();
  await send(ofx([[4, "77.70", "PIX NORA", "n1"]]));
  // The same payment as a bank's table would show it: day first with slashes, a decimal comma,
  // other words and no id. It counts as a duplicate by day and amount although the text differs,
  // so exporting in another format doesn't double the books.
  const csv = `Data;Descrição;Valor\n${ago(4).split("-").reverse().join("/")};Pix recebido: Nora;77,70`;
  expect(await send(csv)).toMatchObject({ importados: "0", duplicados: "1" });
  // No account is given, so the movement lands in the one that the program picks, which is read
  // from `typed.caixa` afterwards. The test relies on that not being the bank, or there would be
  // nothing to bring over.
  const typed = postMovement(ana, {
    amount: 77_70,
    source: "MANUAL",
    sourceId: "nora",
    key: "nora",
    createdAt: `${ago(5)}T15:00:00-03:00`,
    descricao: "Nora",
    tipoPagamento: "PIX",
  });
  const [line] = await list("PENDENTE");
  // An empty `mesmoDinheiro` means that the question hasn't been answered. The launch is then
  // turned down with the question as its message, and "SIM" confirms that the line and the typed
  // movement are the same money.
  const launch = (mesmoDinheiro = "") =>
    outcome(post("lancar", { lancamentoId: line.id, descricao: "Pix da Nora", mesmoDinheiro }));
  expect(await launch()).toContain(`77,70 já estão em "${typed.caixaNome}": Nora`);
  expect(await launch("SIM")).toBe("done");
  // The 77.70 has been moved, not copied: the bank has gained it and the other account is back at
  // zero.
  expect([balance() - before, balanceOf(ana, typed.caixa!)]).toEqual([77_70, 0]);
  // Nor is what was typed into this one, a day before the bank's.
  await shop.call(ana, "POST", "/movimento-caixa", {
    movimentoCaixa: { descricao: "Nora", valor: 61, operacao: "c", caixa: bank, tipoPagamento: "PIX" },
  });
  await send(ofx([[1, "61.00", "PIX NORA", "n2"]]));
  // The loop leaves open whether the import matched the line by itself. If it did, nothing is
  // pending and nothing is launched; if not, "SIM" ties it to what was typed. Either way 61.00 may
  // count only once.
  for (const { id } of await list("PENDENTE"))
    await post("lancar", { lancamentoId: id, descricao: "Pix da Nora", mesmoDinheiro: "SIM" });
  expect(balance() - before).toBe(77_70 + 61_00);
});

it("agrees to nothing but what it has asked", async () => {
  const vencimento = startOf(ago(2));
  // Two customers owe the same 88.80, so a line without a name could be for either of them. Only
  // the first title is kept in a variable, because the second is looked up by name later.
  const [first] = ["Iara Couto", "Bento Sales"].map(
    (pessoaNome) =>
      makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: pessoaNome }, [
        { key: "1", descricao: "Encomenda", valor: 88.8, vencimento, pessoaNome },
      ])[0]!,
  );
  await send(
    ofx([
      [1, "88.80", "CREDITO", "iara"],
      [1, "88.80", "DEPOSITO", "other"],
    ]),
  );
  // Which of the two lines comes first doesn't matter, as they have the same day and amount. One
  // is kept to be launched, the other is used to settle a debt in between.
  const [line, other] = await list("PENDENTE");
  const launch = (answer: object) => outcome(post("lancar", { lancamentoId: line.id, descricao: "Pix", ...answer }));
  // The refusal holds one question per line after its code. The exact wording is cut out and sent
  // back as `pergunta`, so the server can tell which question a "SIM" belongs to.
  const asked = (await launch({})).replace("MESMO_DINHEIRO: ", "").split("\n");
  const pergunta = asked.find((one) => one.includes("Iara Couto"));
  // Pays the first customer's title with the other line while the question about it is still
  // unanswered, so the answer is out of date by the time it is sent.
  await post("conciliar", { itens: [{ lancamentoId: other.id, contaId: first!.id }] });
  const answer = { mesmoDinheiro: "SIM", pergunta };
  // The "SIM" was for a debt that is gone. It must not be carried over to the other customer's
  // equal title, so a new question is asked about that one.
  expect(await launch(answer)).toContain("Bento Sales");
  for (const { id } of titles(ana).list({ match: { pessoaNome: "Bento Sales" } })) titles(ana).remove(id!);
  // Now no debt of that amount is left to ask about. The old "SIM" still isn't taken as consent to
  // launch something else; the user is told that the matter was settled meanwhile.
  expect(await launch(answer)).toContain("Isso foi resolvido enquanto você respondia");
  // The line is ignored so that the pending list is empty again for the next test, which takes its
  // first entry.
  await post("ignorar", { lancamentoIds: [line.id] });
});

it("lets go of money that was brought from another account, when it turns out to be other money", async () => {
  const other = ana.records(CaixaSchema).create({ nome: "Poupança", tipoMoeda: "BRL" }).id!;
  await shop.call(ana, "POST", "/movimento-caixa", {
    movimentoCaixa: { descricao: "Lia", valor: 43, operacao: "c", caixa: other, tipoPagamento: "PIX" },
  });
  const before = balance();
  await send(ofx([[0, "43.00", "PIX LIA", "lia"]]));
  const [line] = await list("PENDENTE");
  const launch = (mesmoDinheiro: string) =>
    post<LancarResponseJson>("lancar", { lancamentoId: line.id, descricao: "Pix", mesmoDinheiro });
  const both = () => [balance() - before, balanceOf(ana, other)];
  // "SIM" brings the 43.00 over from the savings account, so one account gains what the other
  // loses and the sum of both stays the same.
  const { movimentoCaixaId } = await launch("SIM");
  expect(both()).toEqual([43_00, 0]);
  // Deleting the movement at the bank must also reverse the transfer. If it only removed the
  // bank's side, the 43.00 would vanish from both accounts.
  await shop.call(ana, "DELETE", `/movimento-caixa/${movimentoCaixaId}`);
  expect(both()).toEqual([0, 43_00]);
  await launch("SIM");
  expect(both()).toEqual([43_00, 0]);
  await post("desconciliar", { lancamentoIds: [line.id] });
  // After the undo, "NAO" says that the line is different money. The transfer goes back to the
  // savings account and the line is launched as new income, so each account ends up with its own
  // 43.00.
  await launch("NAO");
  expect(both()).toEqual([43_00, 43_00]);
});

it("launches a line again under other words, and lets go of what was launched by mistake", async () => {
  const before = balance();
  await send(ofx([[1, "-12.30", "TAR EXTRATO", "again"]]));
  const [line] = await list("PENDENTE");
  const launch = (descricao: string) => post<LancarResponseJson>("lancar", { lancamentoId: line.id, descricao });
  const { movimentoCaixaId = "" } = await launch("Aluguel");
  await post("desconciliar", { lancamentoIds: [line.id] });
  // The second launch answers with the id of the first movement: it is given the new description
  // instead of a twin being made. Otherwise the fee of 12.30 would be taken off twice.
  expect(await launch("Tarifa")).toEqual({ movimentoCaixaId });
  const movements = ana.records(MovimentoCaixaSchema);
  expect([movements.get(movimentoCaixaId).descricao, balance()]).toEqual(["Tarifa", before - 12_30]);
  // Deleting the movement of a matched line sets the line free as well. It has to become pending
  // again, or it would count as settled with nothing behind it, and it couldn't be launched once
  // more.
  await shop.call(ana, "DELETE", `/movimento-caixa/${movimentoCaixaId}`);
  expect([(await list("PENDENTE")).map(({ id }) => id), balance()]).toEqual([[line.id], before]);
  await launch("Tarifa");
  expect(balance()).toBe(before - 12_30);
});

it("puts right a line that was matched or launched as something else", async () => {
  const before = balance();
  const [wrong, right] = makeTitles(
    ana,
    { tipo: "rec", origem: "ENTRADA", origemId: "swap" },
    ["Errada", "Certa"].map((descricao) => ({
      key: descricao,
      descricao,
      valor: 310,
      vencimento: new Date().toISOString(),
    })),
  );
  const states = () => [wrong, right].map(({ id }) => titles(ana).get(id!).situacao);
  await send(ofx([[1, "310.00", "PIX RECEBIDO", "swap"]]));
  const { id: lancamentoId } = (await list("PENDENTE")).find(({ valor }) => valor === 310)!;
  const undo = () => post("desconciliar", { lancamentoIds: [lancamentoId] });
  // Matches the line with the wrong title, then the right one, then the wrong one again. The undo
  // in each round leaves the payment in place, so the next match has to take it back from the
  // former title before paying the new one. The balance is up by 310.00 in each round and not by
  // 620.00.
  for (const [{ id: contaId }, expected] of [
    [wrong, ["QUITADO", "PENDENTE"]],
    [right, ["PENDENTE", "QUITADO"]],
    [wrong, ["QUITADO", "PENDENTE"]],
  ] as const) {
    expect(await accept({ lancamentoId, contaId })).toMatchObject({ conciliados: "1", erros: [] });
    expect([states(), balance() - before]).toEqual([expected, 310_00]);
    await undo();
  }
  // An ignored line has paid nothing.
  await post("ignorar", { lancamentoIds: [lancamentoId], motivo: "De outra empresa" });
  expect([states(), balance() - before]).toEqual([["PENDENTE", "PENDENTE"], 0]);
  // The same route also brings an ignored line back to pending, which the launch that follows
  // needs.
  await undo();
  const launch = { lancamentoId, descricao: "Venda avulsa" };
  // Two open titles have this amount, so launching the line as a plain sale first asks whether it
  // pays one of them. "NAO" below leaves both open and books the 310.00 as separate income.
  expect(await outcome(post("lancar", launch))).toContain("310,00 estão em aberto na conta nº");
  await post("lancar", { ...launch, mesmoDinheiro: "NAO" });
  expect([states(), balance() - before]).toEqual([["PENDENTE", "PENDENTE"], 310_00]);
  await undo();
  // Matching with a title replaces the movement that the launch had made. If that stayed, the same
  // line would count as a sale and as a payment, 620.00 in all.
  await accept({ lancamentoId, contaId: right.id });
  expect([states(), balance() - before]).toEqual([["PENDENTE", "QUITADO"], 310_00]);
});

it("takes one counterpart for one of two equal lines", async () => {
  const [title] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "3" }, [
    { key: "1", descricao: "Mensalidade", valor: 50, vencimento: new Date().toISOString() },
  ]);
  // Two rows of one file are alike even in their id, and both are stored. Repeats count as
  // duplicates against what an earlier file brought, not within the same file.
  expect(
    await send(
      ofx([
        [1, "50.00", "DEPOSITO", "7"],
        [1, "50.00", "DEPOSITO", "7"],
      ]),
    ),
  ).toMatchObject({ importados: "2" });
  // One title can settle only one line, so the second gets no proposal instead of the same title
  // twice.
  const [first, ...others] = await suggest();
  expect([first.contaId, others.length]).toEqual([title.id, 0]);
  await accept(first);
  const [left] = await list("PENDENTE");
  // Sends the used-up title with the remaining line, as a screen with old data might. The call
  // itself succeeds and reports the refusal per item in `erros`, so other items of a batch could
  // still go through.
  expect((await accept({ ...first, lancamentoId: left.id })).erros).toMatchObject([
    { motivo: expect.stringContaining("já está quitada") },
  ]);
  expect(await suggest()).toEqual([]);
});

it("finds the money of a boleto in the bank's line about it, and leaves that of who has paid it once more by Pix", async () => {
  const key = "boleto-aurora";
  const paid = { tipoPagamento: "BOLETO", pessoaNome: "Edifício Aurora", descricao: "Fatura" };
  // A payment by boleto that is already in the books, with today's date as none is given. Both
  // lines of the file have its amount and day, but only one is about a boleto.
  postMovement(ana, { ...paid, account: bank, amount: 1260_00, source: "MANUAL", sourceId: key, key });
  await send(
    ofx([
      [0, "1260.00", "PIX RECEBIDO EDIFICIO AURORA", "aurora-1"],
      [0, "1260.00", "COBRANCA", "aurora-2"],
    ]),
  );
  // The line "COBRANCA" took the boleto's money although it names nobody. The other one has the
  // payer's name, but a Pix is another way of paying, so it stays pending as a second payment.
  const left = (await list("PENDENTE")).filter(({ valor }) => valor === 1260);
  expect(left.map(({ descricao }) => descricao)).toEqual(["PIX RECEBIDO EDIFICIO AURORA"]);
  await post("ignorar", { lancamentoIds: [left[0]!.id], motivo: "Devolvido" });
});

it("pays no second rent with the money of the first one, which the bank calls otherwise", async () => {
  const key = "rent";
  const rent = { pessoaNome: "Edifício Boreal", descricao: "Aluguel" };
  postMovement(ana, {
    ...rent,
    tipoPagamento: "PIX",
    account: bank,
    amount: 1370_00,
    source: "MANUAL",
    sourceId: key,
    key,
  });
  // The next rent has the same person, description and amount as the one that was received, so
  // only the existing movement can tell that this line isn't meant for it.
  const [next] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: key }, [
    { ...rent, key, valor: 1370, vencimento: startOf(ago(0)) },
  ]);
  await send(ofx([[0, "1370.00", "COBRANCA DE EDIFICIO BOREAL", "boreal"]]));
  const [found] = (await suggest()).filter(({ valor }) => valor === 1370);
  // The proposal names a movement and no title. Paying the title would book the first rent a
  // second time and close a debt that is still owed.
  expect([found!.contaId || "", Boolean(found!.movimentoCaixaId)]).toEqual(["", true]);
  await accept(found!);
  titles(ana).remove(next!.id!);
});

it("matches the money of somebody whom the line names in full with nobody else's, though many pay the same fee on the same day", async () => {
  // Spreading two objects only groups the fields; the result is one flat movement. Each payer gets
  // an own `key` and `sourceId`, so the equal fees stay two movements.
  for (const pessoaNome of ["Gabi Nunes", "Maria Lima"])
    postMovement(ana, {
      ...{ account: bank, amount: 420_00, source: "MANUAL", sourceId: pessoaNome, key: pessoaNome, pessoaNome },
      ...{ createdAt: `${ago(1)}T12:00:00-03:00`, descricao: `Mensalidade de ${pessoaNome}` },
    });
  // These two customers owe the same fee through orders. One of them shares only the first name
  // with a payer above, which must not be enough to match.
  for (const nome of ["Hotel Sol", "Maria Souza"])
    await shop.call(ana, "POST", "/pedidos", {
      pedido: {
        ...{ tipo: "ped", pessoa: { id: ana.records(PersonSchema).create({ name: nome }).id, nome } },
        servicos: [{ servicoNome: "Aulas", quantidade: 1, valorUnitario: 420 }],
      },
    });
  const fee = { key: "1", descricao: "Mensalidade", valor: 420, vencimento: new Date().toISOString() };
  const [title] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "fee" }, [
    { ...fee, pessoaNome: "João Braga" },
  ]);
  const file = (...rows: [string, string][]) => ofx(rows.map(([memo, id]) => [1, "420.00", memo, id]));
  const others = file(["PIX RECEBIDO HOTEL SOL LTDA", "n1"], ["PIX RECEBIDO MARIA SOUZA", "n2"]);
  // Nothing is matched or proposed, although two movements and a title of 420.00 are at hand: the
  // lines name other people in full, and those counterparts belong to somebody else.
  expect([(await send(others)).conciliados, await suggest()]).toEqual(["0", []]);
  // Launching does look at open orders and asks about the one of the person named. The check of
  // the description skips pending lines that earlier tests may have left, since the list isn't
  // limited to this file.
  for (const { id, descricao } of await list("PENDENTE"))
    if (descricao!.startsWith("PIX RECEBIDO"))
      expect(await outcome(post("lancar", { lancamentoId: id, descricao: "Aulas" }))).toContain(
        descricao!.includes("HOTEL") ? "de Hotel Sol" : "de Maria Souza",
      );
  // The same day and amount with the right names: both lines are matched during the import, each
  // with the movement of its own payer.
  const own = file(["PIX RECEBIDO GABI NUNES", "n3"], ["PIX RECEBIDO MARIA LIMA", "n4"]);
  expect((await send(own)).conciliados).toBe("2");
  await post("ignorar", { lancamentoIds: (await list("PENDENTE")).map(({ id }) => id), motivo: "Teste" });
  titles(ana).remove(title!.id!);
});

it("pays nobody's debt with the money of whom owes something else, and knows what could be let off on the line's day", async () => {
  // Makes a single title and returns it. `days` counts back from today, so -1 is a debt that falls
  // due tomorrow.
  const owe = (key: string, pessoaNome: string, valor: number, days: number) =>
    makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: key }, [
      { key, pessoaNome, descricao: "Curso", valor, vencimento: startOf(ago(days)) },
    ])[0]!;
  const [foreign, own, early] = [
    owe("c1", "Rosa Melo", 431, 0),
    owe("c2", "Tekno Sul Ltda", 175, 0),
    owe("c3", "Ivo", 200, -1),
  ];
  // 10 % less until four days ago.
  keepTitle(ana, { ...early, descontoDiaPercentual: 10, descontoDiasAteVencimento: 5 }, early);
  await send(
    ofx([
      [0, "431.00", "TED RECEBIDA TEKNO SUL LTDA", "t1"],
      [4, "180.00", "PIX RECEBIDO IVO", "t2"],
      [0, "200.00", "PIX RECEBIDO", "t3"],
    ]),
  );
  const found = (await suggest()).filter(({ contaId }) => [foreign.id, own.id, early.id].includes(contaId));
  // Only the discounted debt is proposed. The 431.00 fits a title exactly, but its sender is a
  // known customer with another debt, so it isn't used for a stranger's. The discount is judged by
  // the day of the line and not by the day of the import.
  expect(found.map(({ contaId, valor }) => [contaId, valor])).toEqual([[early.id, 180]]);
  await accept(found[0]!);
  // The title counts as fully paid with 180.00, without a rest of 20.00 for the discount.
  expect(titles(ana).get(early.id!).situacao).toBe("QUITADO");
  await post("ignorar", { lancamentoIds: (await list("PENDENTE")).map(({ id }) => id), motivo: "Teste" });
  for (const { id } of [foreign, own]) titles(ana).remove(id!);
});

it("takes the fine of who has paid on a Monday what was due on Sunday, though he owed none", async () => {
  const [due] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "m1" }, [
    { key: "m1", pessoaNome: "Téo Lins", descricao: "Curso", valor: 100, vencimento: startOf(ago(3)) },
  ]);
  // A fine of 2 % on 100.00 makes the 102.00 that the line shows. The days are counted back from
  // now, so the result has to hold on whatever weekday the test runs.
  keepTitle(ana, { ...due, multaDiaPercentual: 2 }, due);
  await send(ofx([[2, "102.00", "PIX RECEBIDO TEO LINS", "m1"]]));
  const [proposal] = (await suggest()).filter(({ contaId }) => contaId === due!.id);
  await accept(proposal!);
  // The payment is recorded with 102.00, as the bank received it, and not cut down to the title's
  // 100.00. Otherwise the account would be 2.00 short of the statement.
  expect(titles(ana).get(due!.id!)).toMatchObject({ situacao: "QUITADO", pagamentos: [{ valor: 102 }] });
});

it("one transfer pays the month of two children and what one of them has bought", async () => {
  const name = "Nina Faria";
  // Gives payments by Pix a method that is tied to the bank, so that money for the contracts can
  // be booked in the account of the statement.
  ana.records(PaymentMethodSchema).create({ nome: "Pix no banco", tipoPagamento: "PIX", caixaId: bank });
  const pessoa = { id: ana.records(PersonSchema).create({ name }).id, nome: name };
  const made = [];
  for (const valorUnitario of [351, 281])
    made.push(
      await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
        pedido: {
          ...{ tipo: "TIPO_CONTRACT", pessoa, servicos: [{ servicoNome: "Curso", quantidade: 1, valorUnitario }] },
          contract: { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        },
      }),
    );
  const vencimento = new Date(`${ago(1)}T00:00:00-03:00`).toISOString();
  // Of the two books only the one for 48.00 fits: 351 + 281 + 48 = 680. With the 75.00 no
  // combination gives that sum, so this title has to stay open.
  const [earlier, book] = makeTitles(
    ana,
    { tipo: "rec", origem: "ENTRADA", origemId: "k1" },
    [75, 48].map((valor) => ({
      ...{ key: String(valor), descricao: "Livro", valor, vencimento },
      ...{ pessoaId: pessoa.id, pessoaNome: name },
    })),
  );
  await send(ofx([[0, "680.00", "PIX RECEBIDO NINA FARIA", "k1"]]));
  const line = (await list("PENDENTE")).find(({ valor }) => valor === 680)!;
  const launch = (more: object = {}) => outcome(post("lancar", { lancamentoId: line.id, descricao: "Curso", ...more }));
  // The question lists the three debts that add up to the line. The dot after `R\$` accepts any
  // one character, since formatted currency may have a non-breaking space there.
  expect(await launch()).toMatch(/R\$.680,00 faltam em conta nº \d+, Contrato Nº \d+ e Contrato Nº \d+, de Nina Faria/);
  expect(await launch({ mesmoDinheiro: "SIM" })).toBe("done");
  for (const { pedido } of made)
    expect(ana.records(PedidoSchema).get(pedido.id!)).toMatchObject({
      situacao: "FECHADO",
      valorTotalPago: pedido.valorTotal,
    });
  expect([earlier, book].map(({ id }) => titles(ana).get(id!).situacao)).toEqual(["PENDENTE", "QUITADO"]);
  // One bank line is tied to three movements, one for each debt that it pays, so undoing or
  // ignoring it has to deal with all of them.
  expect((await list("CONCILIADO")).find(({ id }) => id === line.id)!.movimentoCaixaIds).toHaveLength(3);
  await post("desconciliar", { lancamentoIds: [line.id] });
  // Ignoring the line withdraws all three payments at once, and the title and the contract are
  // open again.
  await post("ignorar", { lancamentoIds: [line.id], motivo: "Era de outra" });
  expect([titles(ana).get(book!.id!).situacao, ana.records(PedidoSchema).get(made[0]!.pedido.id!).situacao]).toEqual([
    "PENDENTE",
    "PENDENTE",
  ]);
  // The whole cycle is run a second time to show that a split payment can be launched anew after
  // it was withdrawn. It ends ignored, so all the debts are open for the next part.
  await post("desconciliar", { lancamentoIds: [line.id] });
  expect(await launch({ mesmoDinheiro: "SIM" })).toBe("done");
  await post("desconciliar", { lancamentoIds: [line.id] });
  await post("ignorar", { lancamentoIds: [line.id], motivo: "Era de outra" });
  // She pays less than all of it, and not the sum of any of them. Nobody has charged her for the last one yet.
  const { pedido: uncharged } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa, servicos: [{ servicoNome: "Prova", quantidade: 1, valorUnitario: 90 }] },
  });
  await send(ofx([[0, "700.00", "PIX RECEBIDO NINA FARIA", "k2"]]));
  const next = (await list("PENDENTE")).find(({ valor }) => valor === 700)!;
  const again = { lancamentoId: next.id, descricao: "Curso" };
  // The open debts are 351 + 281 + 75 + 48 + 90 = 845. No selection of them gives 700, so the
  // question names the total over five accounts instead of a matching group.
  expect(await outcome(post("lancar", again))).toMatch(/Nina Faria tem R\$.845,00 em aberto em 5 contas/);
  await post("lancar", { ...again, mesmoDinheiro: "SIM" });
  // Of the 700.00, the contracts get 577.00 of their 632.00, which leaves 55.00. The other 123.00
  // is just what the two books cost, 75 + 48. The order that nobody has charged yet keeps its full
  // 90.00.
  expect(sum(made.map(({ pedido }) => ana.records(PedidoSchema).get(pedido.id!).divida))).toBe(55);
  expect(ana.records(PedidoSchema).get(uncharged.id!).divida).toBe(90);
});

it("money for what was put on credit lately pays its title, and is not there already", async () => {
  const credit = {
    nome: "Crediário",
    tipoPagamento: "CREDIARIO",
    lancarContasReceber: true,
    naoVerificaLimiteCredito: true,
  };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create({ ...credit, disponivelVenda: true });
  const nome = "Rui Tavares";
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: {
      ...{ tipo: "ped", pessoa: { id: ana.records(PersonSchema).create({ name: nome }).id, nome } },
      servicos: [{ servicoNome: "Pintura", quantidade: 1, valorUnitario: 187 }],
    },
  });
  const payments = [{ formaPagamentoId, valorPago: 187 }];
  // Paying the order with store credit creates a title for the customer, which is why the test
  // makes none itself. No money has arrived at the bank at this point.
  await shop.call(ana, "POST", `/pedidos/${pedido.id}/payments`, { payments });
  await send(ofx([[0, "187.00", "PIX RECEBIDO RUI TAVARES", "r1"]]));
  const line = (await list("PENDENTE")).find(({ valor }) => valor === 187)!;
  await post("lancar", { lancamentoId: line.id, descricao: "Pintura", mesmoDinheiro: "SIM" });
  // "SIM" has to settle the title. If the credit sale were taken for money received, the line
  // would be tied to it and the debt would stay open.
  expect(titles(ana).first({ match: { pessoaNome: nome } })!.situacao).toBe("QUITADO");
});

it("a customer's Pix pays what was sold on store credit, also where that moves no account", async () => {
  // This method is marked as not moving any account, and it is the title's default. Using it
  // unchanged for the bank's money would pay the title and leave the balance as it was.
  const way = { nome: "Carnê", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true };
  const formaPagamentoPadrao = { formaPagamentoId: ana.records(PaymentMethodSchema).create(way).id };
  const line = { key: "1", descricao: "Carnê", valor: 361.17, vencimento: startOf(ago(1)), formaPagamentoPadrao };
  makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "carne" }, [line]);
  await send(ofx([[0, "361.17", "PIX RECEBIDO ANA REIS", "carne"]]));
  const before = balance();
  const { lancamentoId, contaId, formaPagamentoId } = (await suggest()).find(({ valor }) => valor === 361.17)!;
  // The proposed payment method is sent along, which `accept` would leave out. The balance must
  // rise by 361.17, so the method in the answer has to work for money that did reach the bank.
  const answer = await post("conciliar", { itens: [{ lancamentoId, contaId, formaPagamentoId }] });
  expect([answer, balance() - before]).toMatchObject([{ conciliados: "1" }, 361_17]);
});

it("of equal instalments, one that was entered already came with the next one of that customer or his family", async () => {
  const day = (ahead: number) => startOf(ago(-ahead));
  // Three customers with three equal instalments each, due today, in 31 and in 62 days. The first
  // two share a surname, which is all that ties them together as a family.
  const owing = ["Noa Rocha", "Otis Rocha", "Pia Moraes"].map((pessoaNome) => {
    const pessoaId = ana.records(PersonSchema).create({ name: pessoaNome }).id;
    const line = { pessoaId, pessoaNome, descricao: "Carnê", valor: 371 };
    const lines = [0, 31, 62].map((ahead) => ({ ...line, key: String(ahead), vencimento: day(ahead) }));
    return makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: pessoaNome }, lines);
  });
  const way = { nome: "Pix no balcão", tipoPagamento: "PIX", caixaId: bank };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(way);
  const [noa, otis, pia] = owing as [ContasJson[], ContasJson[], ContasJson[]];
  // The first instalment of the first and the third customer is entered by hand. The pattern takes
  // element 0 of each list and skips the family's second member.
  for (const [{ id }] of [noa, pia] as [ContasJson][]) {
    const pagamento = { formaPagamentoId, valor: 371, caixaId: bank, dataHora: new Date().toISOString() };
    await shop.call(ana, "POST", "/contas/add-pagamento", { id, tipo: "rec", pagamento });
  }
  // Each 742.00 is two instalments of 371.00. The two single 371.00 come from strangers with the
  // same amount as the payments entered, and they must not use those up before the larger lines
  // are launched.
  await send(
    ofx([
      [2, "742.00", "PIX RECEBIDO MARTA ROCHA", "p1"],
      [2, "742.00", "PIX RECEBIDO PIA MORAES", "p2"],
      [2, "371.00", "PIX RECEBIDO OTILIA SOUZA", "p3"],
      [2, "371.00", "PIX RECEBIDO BRENO TEIXEIRA", "p4"],
    ]),
  );
  for (const { id, valor } of await list("PENDENTE"))
    if (valor === 742) await post("lancar", { lancamentoId: id, descricao: "Curso", mesmoDinheiro: "SIM" });
  const paid = [noa, otis, pia].map((own) => own.map(({ id }) => titles(ana).get(id!).situacao === "QUITADO"));
  // The first transfer covers the payment entered and the relative's first instalment; the second
  // covers the payment entered and the same customer's next one. If the entered payments weren't
  // counted in, each transfer would close two further instalments.
  expect(paid).toEqual([
    [true, false, false],
    [true, false, false],
    [true, true, false],
  ]);
});

it("cash that was paid in at the bank is not taken for a Pix of as much", async () => {
  const line = { key: "1", pessoaNome: "Rafael Assis", descricao: "Carnê", valor: 378.4, vencimento: startOf(ago(4)) };
  const [debt] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "rafael" }, [line]);
  const way = { nome: "Pix do caixa", tipoPagamento: "PIX", caixaId: bank };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(way);
  const pagamento = { formaPagamentoId, valor: 378.4, caixaId: bank, dataHora: new Date().toISOString() };
  await shop.call(ana, "POST", "/contas/add-pagamento", { id: debt!.id, tipo: "rec", pagamento });
  // The text serves as id as well, which keeps the two lines of equal day and amount apart.
  const read = async (text: string) => (await send(ofx([[0, "378.40", text, text]]))).conciliados;
  // The order matters: the elements are evaluated from left to right, so the cash deposit is read
  // while the Pix payment is still free. It is passed over because of its kind, and then the Pix
  // takes that payment although it comes from another person.
  expect([await read("DEPOSITO EM DINHEIRO"), await read("PIX RECEBIDO SONIA RIBEIRO")]).toEqual(["0", "1"]);
});

it("a father's Pix is not taken for the equal payment of a stranger that was entered that day", async () => {
  const [rita, noa] = ["Rita Campos", "Noa Vidigal"].map((pessoaNome) => {
    const line = { key: "1", pessoaNome, descricao: "Carnê", valor: 377.3, vencimento: startOf(ago(4)) };
    return makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: pessoaNome }, [line])[0]!;
  });
  const way = { nome: "Pix da escola", tipoPagamento: "PIX", caixaId: bank };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(way);
  const pagamento = { formaPagamentoId, valor: 377.3, caixaId: bank, dataHora: new Date().toISOString() };
  await shop.call(ana, "POST", "/contas/add-pagamento", { id: noa!.id, tipo: "rec", pagamento });
  // The payment entered has the right day, kind and amount, but it belongs to a family with
  // another surname. An open title of somebody with the sender's surname fits better, so the
  // import matches nothing on its own.
  expect(await send(ofx([[0, "377.30", "PIX RECEBIDO CARLOS CAMPOS", "c1"]]))).toMatchObject({ conciliados: "0" });
  expect((await suggest()).find(({ valor }) => valor === 377.3)).toMatchObject({ contaId: rita!.id });
});

it("proposes the instalment that a customer owes longest, and not that of the day, unless nobody has asked for it in months", async () => {
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Benjamim Duarte" });
  // The three debts differ only in age: 120, 32 and 2 days overdue.
  const instalments = [120, 32, 2].map((days) => {
    const vencimento = startOf(ago(days));
    const line = { key: "1", pessoaId, pessoaNome: "Benjamim Duarte", descricao: "Carnê", valor: 131.57, vencimento };
    return makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: `carne${days}` }, [line])[0]!.id;
  });
  await send(ofx([[0, "131.57", "PIX RECEBIDO BENJAMIM DUARTE", "late"]]));
  // Index 1 is the debt of 32 days. The one of 120 days is passed over as too old, and the one of
  // 2 days is nearest to the line but not the longest owed of the rest.
  expect((await suggest()).find(({ valor }) => valor === 131.57)!.contaId).toBe(instalments[1]);
});

it("tells that other titles have the amount of a line as well", async () => {
  const vencimento = new Date(`${ago(1)}T00:00:00-03:00`).toISOString();
  makeTitles(
    ana,
    { tipo: "pag", origem: "ENTRADA", origemId: "5" },
    ["Elevador", "Depósito"].map((descricao) => ({ key: descricao, descricao, valor: 250, vencimento })),
  );
  await send(ofx([[1, "-250.00", "PIX ENVIADO", "9"]]));
  // One of two equal titles is proposed, and the description says that one more has this amount,
  // so the user can see that the choice isn't certain.
  expect((await suggest()).find(({ valor }) => valor === -250)!.descricao).toContain("e há mais 1 com este valor");
});

it("finds a title that was paid long before it was due only for those who look for it", async () => {
  const [title] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "4" }, [
    { key: "1", descricao: "Cartão", valor: 1250.4, vencimento: new Date(Date.now() + 30 * 86_400_000).toISOString() },
  ]);
  await send(ofx([[0, "1250.40", "ANTECIPACAO", "8"]]));
  const line = (await list("PENDENTE")).find(({ valor }) => valor === 1250.4)!;
  // A due date 30 days ahead is too far from the line for an automatic proposal. The "candidatos"
  // route searches more widely for a single line, and its result can be accepted like any
  // proposal.
  expect((await suggest()).filter(({ lancamentoId }) => lancamentoId === line.id)).toEqual([]);
  const { candidatos } = await post<{ candidatos: SugestaoJson[] }>("candidatos", { lancamentoId: line.id });
  expect(candidatos.map(({ contaId }) => contaId)).toEqual([title.id]);
  expect(await accept(candidatos[0])).toMatchObject({ conciliados: "1" });
});

it("reads tables and CNAB files, and names the lines that it cannot read", () => {
  // The quoted cell keeps its semicolon, and the point in 1.250,40 separates thousands. February
  // 31 is reported by its line number instead of rolling over into March. No amount has a sign and
  // no column tells the direction, hence `isOneWay`.
  expect(readStatements('Data;Histórico;Valor\n05/12/2026;"Pix; Ana";1.250,40\n31/02/2026;x;1')).toMatchObject([
    {
      origin: "ORIGEM_CSV",
      lines: [{ day: "2026-12-05", text: "Pix; Ana", amount: 1250_40 }],
      errors: [{ linha: "3" }],
      isOneWay: true,
    },
  ]);
  const amounts = (text: string) => readStatements(text)[0]!.lines.map((line) => [line.text, line.amount]);
  // Rows that only state a balance aren't transactions and are dropped, even when the word is
  // spaced out. A payment whose text merely begins with "Saldo" has to stay.
  expect(
    amounts("05/12/2026;SALDO ANTERIOR;1.000,00\n05/12/2026;Saldo devedor pago;-10,00\n05/12/2026;S A L D O;990,00"),
  ).toEqual([["Saldo devedor pago", -10_00]]);
  // A bank that writes no signs, and the letters as in a web page.
  const row = (type: string, amount: string) =>
    `<STMTTRN><TRNTYPE>${type}<DTPOSTED>20261205<TRNAMT>${amount}<MEMO>SERVI&Ccedil;O &amp; CIA</STMTTRN>`;
  // No amount in this file has a minus, so the type decides and DEBIT makes 12,90 negative. The
  // row with zero is left out, and the entities become letters again.
  expect(amounts(`<OFX>${row("DEBIT", "12,90")}${row("CREDIT", "5.00")}${row("OTHER", "0.00")}`)).toEqual([
    ["SERVIÇO & CIA", -12_90],
    ["SERVIÇO & CIA", 5_00],
  ]);
  // One minus is enough to show that the bank writes signs. Then the amounts are taken as they
  // stand, and the 12.90 stays positive although its type says DEBIT.
  expect(amounts(`<OFX>${row("DEBIT", "12.90")}${row("OTHER", "-5.00")}`).map(([, amount]) => amount)).toEqual([
    12_90, -5_00,
  ]);
  // If each line number were counted from the top, this would take hours.
  const many = readStatements(`<OFX>\n${`${row("OTHER", "1.00")}\n`.repeat(60_000)}`)[0]!.lines;
  expect([many.length, many.at(-1)!.line]).toEqual([60_000, 60_001]);
  const cells = [...`00100013${"00001"}E`.padEnd(240)];
  // Columns are counted from 1, hence the -1. As many cells are removed as put in, so the row
  // keeps its 240 characters and later columns don't shift.
  const put = (at: number, text: string) => cells.splice(at - 1, text.length, ...text);
  put(59, "0000000258831");
  put(143, "05122026");
  // The amount is in cents without a separator, and the letter behind it gives the direction: 3590
  // with D is read as -35_90.
  put(151, "000000000000003590D");
  put(177, "TARIFA");
  expect(readStatements(["00100000".padEnd(240), cells.join("")].join("\r\n"))).toMatchObject([
    { account: "258831", lines: [{ day: "2026-12-05", amount: -35_90, text: "TARIFA" }] },
  ]);
});

// Each entry holds the headings, one row and the amount expected in cents. Direction may come from
// a letter, a word, a column of its own, or a sign before or after the number. A minus inside a
// debit column must not be turned around twice, and a balance or a zero in the opposite column
// must not be taken for the amount.
it.each([
  ["Data;Histórico;Valor;D/C", "22/12/2026;PAGTO FORNECEDOR;100,00;D", -100_00],
  ["Data;Histórico;Valor;D/C", "22/12/2026;PAGTO FORNECEDOR;100,00;C", 100_00],
  ["Data;Histórico;Valor;Déb./Créd.", "22/12/2026;PAGTO FORNECEDOR;100,00;DEB", -100_00],
  ["Data;Histórico;Indicador D/C;Valor", "22/12/2026;PAGTO FORNECEDOR;D;100,00", -100_00],
  ["Data;Tipo;Histórico;Valor", "22/12/2026;Débito;PAGTO FORNECEDOR;100,00", -100_00],
  ["Data;Histórico;Natureza;Valor (R$)", "22/12/2026;PAGTO FORNECEDOR;Saída;100,00", -100_00],
  ["Data;Histórico;Entradas;Saídas", "22/12/2026;PAGTO FORNECEDOR;;100,00", -100_00],
  ["Data;Histórico;Entradas;Saídas", "22/12/2026;PAGTO FORNECEDOR;100,00;0,00", 100_00],
  ["Data;Histórico;Crédito (R$);Débito (R$);Saldo (R$)", "22/12/2026;PAGTO FORNECEDOR;;-100,00;900,00", -100_00],
  ["Data,Valor,Descrição", '2026-12-22,-100.00,"PAGTO FORNECEDOR"', -100_00],
  ["Data;Histórico;Valor", "22/12/2026;PAGTO FORNECEDOR;100,00 D", -100_00],
  ["Data;Histórico;Valor", "22/12/2026;PAGTO FORNECEDOR;50,00+", 50_00],
  ["Data;Histórico;Valor", "22/12/2026;PAGTO FORNECEDOR;50,00-", -50_00],
  // Without headings, the first number counts.
  ["", "22/12/2026;PAGTO FORNECEDOR;-100,00;900,00", -100_00],
])("reads what a bank writes below %j", (headings, row, amount) => {
  // A title stands above the headings, so the reader can't count on finding them in the first
  // line. `isOneWay` is false even for the positive amounts, because something in each table tells
  // the direction.
  expect(readStatements(`Extrato da conta\n${headings}\n${row}`)).toMatchObject([
    { lines: [{ day: "2026-12-22", text: "PAGTO FORNECEDOR", amount }], isOneWay: false },
  ]);
});

it("takes no document number for an amount, and says which column is missing", async () => {
  // The document number 123 looks like an amount, but it is added to the text. The empty credit
  // cell is skipped, and the -100,00 counts rather than the balance.
  const text = "Data;Histórico;Docto.;Crédito (R$);Débito (R$);Saldo (R$)\n22/12/2026;PAGTO;123;;-100,00;900,00";
  expect(readStatements(text)[0]!.lines).toMatchObject([{ text: "PAGTO 123", amount: -100_00 }]);
  expect(await outcome(send("Data;Histórico;Docto.;Saldo\n22/12/2026;PAGTO;123;900,00"))).toContain(
    'Falta a coluna "Valor"',
  );
  // A credit column alone isn't accepted: every payment out would be missing without notice. The
  // error names the column that has to be there.
  expect(await outcome(send("Data;Histórico;Docto.;Crédito\n22/12/2026;PAGTO;123;900,00"))).toContain(
    'Falta a coluna "Débito"',
  );
  // A table of unsigned amounts is imported, as it may hold nothing but income, though with a
  // warning since the direction is a guess.
  expect((await send(`Data;Histórico;Valor\n${ago(40)};X;3,33`)).avisos).toEqual([
    expect.stringContaining("tudo foi lido como dinheiro que entrou"),
  ]);
});

it("takes the lines of its own account from a file with several, and none in another currency", async () => {
  // Takes the inner part of an `ofx` file, without header and outer tags, so that several accounts
  // fit into one document. Each part has its own currency and balance.
  const part = (account: string, amount: string, currency = "BRL") =>
    `<STMTRS><CURDEF>${currency}${ofx([[50, amount, `LINHA ${account}`, account]], account).replace(/^[^<]*<OFX>|<.OFX>$/g, "")}<LEDGERBAL><BALAMT>${amount}<DTASOF>20200101</LEDGERBAL></STMTRS>`;
  // The foreign 9000.00 is left out and mentioned in a warning. Only the 10.00 of the bank's own
  // account is stored, written here with another punctuation than in the account's record.
  const answer = await send(`<OFX>${part("222-2", "-9000.00")}${part("25883-1", "-10.00")}</OFX>`);
  expect(answer).toMatchObject({
    importados: "1",
    avisos: ["O arquivo tem também 1 lançamento da conta 2222, que ficaram de fora."],
  });
  expect(
    (await list("PENDENTE")).filter(({ descricao }) => descricao!.startsWith("LINHA")).map(({ valor }) => valor),
  ).toEqual([-10]);
  // This bank leaves out the check digit.
  expect(await outcome(send(`<OFX>${part("25883", "-11.00", "USD")}</OFX>`))).toContain("em USD");
  // With several accounts in the file and none of them this one, there is nothing to choose by, so
  // the whole file is refused.
  expect(await outcome(send(`<OFX>${part("1111", "-1.00")}${part("2222", "-2.00")}</OFX>`))).toContain("várias contas");
});

// Covers whatever the tests above have stored, so its place matters: moved further up, it would
// check fewer of their payments, undos and deletions.
it("leaves books that add up", () => expect(moneyFaults(ana)).toEqual([]));

it("a balance that was typed as a movement and taken back later is no difference to the bank", async () => {
  // A new account without a statement balance, so the bank's balance can only be worked out from
  // the movements and the imported lines.
  const caixaId = ana.records(CaixaSchema).create({ nome: "Banco da torra", tipoMoeda: "BRL" }).id!;
  const movimentoCaixa = { caixa: caixaId, valor: 8000, descricao: "Saldo inicial", createdAt: `${ago(9)}T12:00:00Z` };
  const { movimentoCaixa: typed } = await shop.call<{ movimentoCaixa: { id: string } }>(
    ana,
    "POST",
    "/movimento-caixa",
    {
      movimentoCaixa,
    },
  );
  const text = `Data;Histórico;Valor\n${ago(2)};PIX MARIA;50,00`;
  await post("importar", { caixaId, arquivo: Buffer.from(text).toString("base64") });
  const told = async () => (await post<ResumoResponseJson>("resumo", { caixaId })).saldoBanco;
  // 8000 typed before the statement begins, plus the line of 50. Once the typed movement is
  // deleted only the 50 may remain, so the sum has to be worked out anew and not kept from the
  // import.
  expect(await told()).toBe(8050);
  await shop.call(ana, "DELETE", `/movimento-caixa/${typed.id}`);
  expect(await told()).toBe(50);
});

it("takes a wrong file back with its balance, and no line that is matched", async () => {
  const other = ana.records(CaixaSchema).create({ nome: "Outro banco", tipoMoeda: "BRL" }).id!;
  const bring = (text: string, arquivoNome: string) =>
    post("importar", { caixaId: other, arquivoNome, arquivo: Buffer.from(text, "latin1").toString("base64") });
  // Adds a closing balance as of yesterday behind the single transaction. The file names no
  // account, because the new account has no number to compare with.
  const file = (amount: string, id: string, left: string) =>
    ofx([[3, amount, `Linha ${id}`, id]], "").replace(
      "</BANKTRANLIST>",
      `</BANKTRANLIST><LEDGERBAL><BALAMT>${left}<DTASOF>${ago(1).replaceAll("-", "")}</LEDGERBAL>`,
    );
  const told = async () => (await post<ResumoResponseJson>("resumo", { caixaId: other })).saldoBanco;
  const files = () =>
    post<{ importacoes: { id: string; arquivoNome: string }[] }>("importacoes", { caixaId: other }).then(
      ({ importacoes }) => importacoes,
    );
  const undo = async (name: string) =>
    post(`importacoes/${(await files()).find(({ arquivoNome }) => arquivoNome === name)!.id}/desfazer`, {});
  await bring(file("1000.00", "u1", "1000.00"), "errado.ofx");
  await bring(file("1000.00", "u1", "1000.00"), "de novo.ofx");
  await bring(file("-200.00", "u2", "800.00"), "certo.ofx");
  // Three files were sent but two are listed: the second brought no new line. The bank's balance
  // is the 800.00 stated last.
  expect([(await files()).length, await told()]).toEqual([2, 800]);
  await undo("errado.ofx");
  // Taking back the first file doesn't turn 800.00 into -200.00, since the balance stated by the
  // remaining file still holds.
  expect(await told()).toBe(800);
  const { extratoLancamento } = await shop.call<{ extratoLancamento: ExtratoLancamentoJson }>(
    ana,
    "POST",
    "/conciliacao",
    { extratoLancamento: { caixaId: other, descricao: "Tarifa", data: new Date().toISOString(), valor: -5 } },
  );
  await post("lancar", { lancamentoId: extratoLancamento.id, descricao: "Tarifa" });
  const remove = () => outcome(shop.call(ana, "DELETE", `/conciliacao/${extratoLancamento.id}`));
  // A line typed by hand can be deleted, though not while it is matched, as its movement would
  // lose the reason for it. The match has to be undone first.
  expect(await remove()).toContain("está conciliado");
  await post("desconciliar", { lancamentoIds: [extratoLancamento.id] });
  expect(await remove()).toBe("done");
  await undo("certo.ofx");
  // With both files gone, their stated balances no longer count. The -5 comes from the movement
  // launched for the typed line, which outlives both the match and the line.
  expect([await files(), await told()]).toEqual([[], -5]);
});

it("a wrong file takes along what its lines had paid and launched", async () => {
  const caixaId = ana.records(CaixaSchema).create({ nome: "Banco errado", tipoMoeda: "BRL" }).id!;
  const [title] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "wrong" }, [
    { key: "1", descricao: "Aula", valor: 33, vencimento: new Date().toISOString() },
  ]);
  const text = ofx(
    [
      [1, "33.00", "PIX", "w1"],
      [1, "-7.00", "TARIFA", "w2"],
    ],
    "",
  );
  await post("importar", { caixaId, arquivo: Buffer.from(text, "latin1").toString("base64") });
  const [first, second] = (await list("PENDENTE")).filter((line) => line.caixaId === caixaId);
  // The order of the two lines isn't assumed; the one worth 33 is the customer's payment and the
  // other is the fee.
  const [paid, fee] = first!.valor === 33 ? [first, second] : [second, first];
  await accept({ lancamentoId: paid!.id, contaId: title.id });
  await post("lancar", { lancamentoId: fee!.id, descricao: "Tarifa" });
  expect(balanceOf(ana, caixaId)).toBe(26_00);
  // The matches are undone but the payment and the launched fee stay in the books, 33.00 - 7.00 =
  // 26.00. Taking the file back must still find and remove them, which ends at zero with the title
  // open again.
  await post("desconciliar", { lancamentoIds: [paid!.id, fee!.id] });
  const { importacoes } = await post<{ importacoes: { id: string }[] }>("importacoes", { caixaId });
  await post(`importacoes/${importacoes[0]!.id}/desfazer`, {});
  expect([balanceOf(ana, caixaId), titles(ana).get(title.id!).situacao]).toEqual([0, "PENDENTE"]);
});

it("takes equal payments of one day that come in files with a part of it, and each file once", async () => {
  const account = ana.records(CaixaSchema).create({ nome: "Banco de partes", tipoMoeda: "BRL" }).id!;
  const sent = async (text: string) =>
    Number(
      (
        await post<ImportarExtratoResponseJson>("importar", {
          caixaId: account,
          arquivo: Buffer.from(text, "latin1").toString("base64"),
        })
      ).importados,
    );
  // Puts the bank's closing balance at the end of a file. Two payments that look alike can then be
  // told apart by the balance after them.
  const withBalance = (text: string, amount: string, days: number) =>
    text.replace(
      "</OFX>",
      `<LEDGERBAL><BALAMT>${amount}<DTASOF>${ago(days).replaceAll("-", "")}120000[-3:BRT]</LEDGERBAL></OFX>`,
    );
  type Row = Parameters<typeof ofx>[0][number];
  const file = (...rows: Row[]) => ofx(rows, "7771");
  const [first, other, equal]: Row[] = [
    [6, "50.00", "PIX ANA", "m1"],
    [6, "20.00", "PIX RUI", "m2"],
    [6, "50.00", "PIX ANA", "t1"],
  ];
  // Gives the same rows fresh ids x0, x1 and so on, like a bank that numbers each export anew. Ids
  // alone would make all of them look new.
  const numbered = (...rows: Row[]) =>
    file(...rows.map(([days, amount, memo], index): Row => [days, amount, memo, `x${index}`]));
  // Without balances: the second file lacks what is stored of the day. With new ids, the whole day is nothing new.
  const morning = file(first, other);
  const evening = file(equal);
  const files = [morning, evening, evening, morning, numbered(first, other, equal)];
  const counts = [];
  for (const text of files) counts.push(await sent(text));
  // The evening file repeats a payment of the morning in day, amount and text, and is new because
  // the rest of the day is missing from it. Sent again, both files bring nothing. The last one
  // shows the full day of three, and three are stored.
  expect(counts).toEqual([2, 1, 0, 0, 0]);

  // With balances, the only payment of a day is enough, also in files without ids of the bank.
  const one = (id: string, balance: string) => withBalance(file([5, "30.00", "PIX EVA", id]), balance, 5);
  // The id is new each time, so the balance decides: 150.00 again means the same payment, while
  // 180.00 is 150.00 plus another 30.00.
  expect([await sent(one("a", "150.00")), await sent(one("b", "150.00")), await sent(one("c", "180.00"))]).toEqual([
    1, 0, 1,
  ]);
  const unnamed = (balance: string) => withBalance(file([4, "30.00", "PIX EVA", ""]), balance, 4);
  const three = [await sent(unnamed("210.00")), await sent(unnamed("240.00")), await sent(unnamed("240.00"))];
  // It works the same without ids: 210.00 and 240.00 lie 30.00 apart and are two payments, and the
  // repeated 240.00 adds none.
  expect(three).toEqual([1, 1, 0]);
});

it("does not ask for what the opening balance has already", async () => {
  const caixa = { nome: "Banco novo", tipo: "TIPO_CAIXA_BANCO", saldoInicial: 1000, dataSaldoInicial: startOf(ago(3)) };
  const { id: caixaId = "" } = (await shop.call<{ caixa: { id?: string } }>(ana, "POST", "/caixas", { caixa })).caixa;
  // The list of debts was older than this payment.
  const bill = { descricao: "Aluguel", valor: 800, vencimento: startOf(ago(6)), pessoaNome: "Imobiliária Vista" };
  await shop.call(ana, "POST", "/contas", { tipo: "pag", contas: bill });
  // One line before, one the day before and one on the day of the opening balance, which is three
  // days ago. The payee lacks the accent that the bill has, and the two must still be recognised
  // as the same.
  const rows = [`${ago(6)};Imobiliaria Vista;-800,00`, `${ago(4)};Pix;500,00`, `${ago(3)};Pix;70,00`];
  const arquivo = Buffer.from(["Data;Histórico;Valor", ...rows].join("\n")).toString("base64");
  const { avisos } = await post<ImportarExtratoResponseJson>("importar", { caixaId, arquivo });
  // Two lines are older than the opening balance and therefore already in it. The bill is still
  // open here although the bank has paid it, so the warning names it.
  expect(avisos?.join()).toMatch(/já tem 2 lançamentos anteriores.*estão em aberto aqui: .*Imobiliária Vista/);
  const open = async () =>
    (await list("PENDENTE")).flatMap((line) => (line.caixaId === caixaId ? line.valor : [])).toSorted();
  // The line of the opening day itself still waits, as the balance holds what was there when that
  // day began.
  expect(await open()).toEqual([70]);

  // Whoever reads the statement first types or corrects the balance later.
  const type = (saldoInicial: number, days: number) =>
    shop.call(ana, "PUT", `/caixas/${caixaId}`, {
      id: caixaId,
      caixa: { saldoInicial, dataSaldoInicial: startOf(ago(days)) },
      updateMask: { paths: ["saldoInicial", "dataSaldoInicial"] },
    });
  await type(500, 4);
  // The balance now starts a day earlier, so the 500 is no longer part of it and becomes pending.
  // The order is that of text: "500" comes before "70".
  expect(await open()).toEqual([500, 70]);
  await type(0, 4);
  // An opening balance of zero covers nothing that came before it, so even the line from before
  // its date is asked for.
  expect(await open()).toEqual([-800, 500, 70]);
  await type(1070, 2);
  // Moved behind the last line, the balance contains all three again and none is left to settle.
  // The lines follow each change of the balance, in both directions.
  expect(await open()).toEqual([]);
});

it("a statement that was read into another account is read into its own once it is gone there", async () => {
  const [till, own] = ["Gaveta da frente", "Banco da praça"].map(
    (nome) => ana.records(CaixaSchema).create({ nome, tipoMoeda: "BRL" }).id!,
  );
  // Without an account number in the file, nothing in it tells that the till is the wrong place,
  // so the first import goes through.
  const text = ofx(
    [
      [3, "-1277.00", "PIX ENVIADO IMOBILIARIA SOL", "sol1"],
      [2, "-386.79", "DEB AUT LUZ DO VALE", "sol2"],
      [1, "54.81", "PIX RECEBIDO ADRIANA SOL", "sol3"],
    ],
    "",
  );
  const read = (caixaId?: string) =>
    post<ImportarExtratoResponseJson>("importar", { caixaId, arquivo: Buffer.from(text).toString("base64") });
  await read(till);
  // The same lines already stand in another account, so reading them here would count the money
  // twice. The message says where they are, so the user knows which import to take back.
  expect(await outcome(read(own))).toContain('já foi importado em "Gaveta da frente"');
  const { importacoes } = await post<{ importacoes: { id: string }[] }>("importacoes", { caixaId: till });
  await post(`importacoes/${importacoes[0]!.id}/desfazer`, {});
  // All three lines are new again: an import that was taken back must leave no trace that would
  // make them duplicates.
  expect(await read(own)).toMatchObject({ importados: "3" });
});
