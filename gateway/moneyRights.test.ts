/** Nobody gives himself or others money that he may not give, whichever way he writes it: form, new record, file or call. */
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { type ContasJson, ContasSchema } from "#schema/contas/contas_pb.js";
import { FechamentoCaixaSchema } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import type { DevolucaoJson, DevolucaoProdutoJson } from "#schema/devolucao/devolucao_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { ItemComposicaoJson, PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { AddProductResponseJson } from "#schema/pedido/service_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { ShipmentSchema } from "#schema/shipment/shipment_pb.js";
import { newConfig } from "../src/core/config/model.ts";
import { formataDinheiro } from "../src/core/format/numbers.ts";
import { dayOf, today } from "../src/core/money/days.ts";
import { addDays } from "../src/core/money/dueDates.ts";
import { memberOf } from "./core/access/companies.ts";
import { Context } from "./core/context.ts";
import type { Refusal } from "./core/errors.ts";
import { guardedMoney } from "./core/guards.ts";
import { inboxOf } from "./core/notifications.ts";
import { mailsTo } from "./core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./core/testCompanies.ts";
import { defaultPipelines } from "./modules/orders/shared/defaultPipelines.ts";
import { orders } from "./modules/orders/shared/orders.ts";
import { authorOf, provenAddress } from "./modules/people/shared/contacts.ts";
import { creditCashback } from "./modules/titles/shared/cashback.ts";
import { tellCreditUsed } from "./modules/titles/shared/creditUse.ts";
import { tellLateOperators } from "./modules/titles/lateOperators.rules.ts";
import { issueLetter } from "./modules/titles/shared/creditLetters.ts";

/**
 * One store serves the whole suite, and the tests run in their order. Later ones use what earlier
 * ones have left there, such as the methods "wallet" and "letter", the account "safe" or the
 * cashier "camila", so moving or skipping a test can break those after it.
 */
let shop: TestCompanies;
let boss: Context;
let salesman: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "sua", name: "Empresa do Bruno" },
  ]);
  boss = shop.as("loja.admin");
  const user = { name: "Bruno", email: "bruno@x.example", username: "bruno", defaultOrgId: "loja" };
  // The salesman has few rights in the company under test and is an administrator in another one.
  // That lets a test check that what he may do there doesn't carry over.
  const orgs = { loja: memberOf("loja", "sales"), sua: memberOf("sua", "admin") };
  shop.system.users.create({ ...user, orgs }, "bruno");
  salesman = shop.as("bruno");
  const config = newConfig();
  // The rest of the sales settings stay as a new company has them. With these three a price far
  // below the register needs a release, and most refusals with APPROVAL_REQUIRED further down rest
  // on that.
  const vendas = {
    ...config.vendas,
    descontoMaximo: 10,
    variacaoPrecoExigeLiberacao: true,
    limiteVariacaoPrecoMin: 10,
  };
  // Stored under the company's own id, by which later tests read the settings, change them for a
  // moment and write them back.
  boss.records(ConfigSchema).create({ ...config, nome: "Loja", vendas } as ConfigJson, "loja");
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");
  boss.records(GrupoPessoaSchema).create({ nome: "Amigos" }, "friends");
  // A discount hangs on this group, so putting somebody into the group decides on money just as a
  // credit limit does.
  boss.records(DescontoSchema).create({ nome: "Amigos", grupoId: "friends" });
  const products = boss.records(ProdutoSchema);
  products.create({ nome: "Moedor", un: "UN", valorUnitario: 689, situacao: "ATIVO" }, "grinder");
  products.create({ nome: "Café", un: "UN", valorUnitario: 40, situacao: "ATIVO" }, "coffee");
  const composicao = [{ itemId: "coffee", quantidade: 2 }];
  // The kit costs 75, while its two coffees cost 80 one by one. The sums for exchanged parts below
  // count from those 80, and not from the 75.
  products.create({ nome: "Cesta", un: "UN", valorUnitario: 75, situacao: "ATIVO", composto: true, composicao }, "kit");
});
afterAll(() => shop.close());

/**
 * The type parameter is the caller's claim about the answer; nothing checks it when the test runs.
 */
const post = <T>(context: Context, path: string, body: object, verb = "POST") =>
  shop.call<T>(context, verb, path, body);

/**
 * Values for members that can't hold a number. Whatever is not listed here gets 50, so a newly
 * guarded member that holds text or a reference needs an entry.
 */
const values: Record<string, unknown> = { grupoId: "friends" };
/** A person with this one member: "cliente.limiteCredito" becomes {cliente: {limiteCredito: 50}}. */
const withMember = (path: string): PersonJson =>
  path.split(".").reduceRight<unknown>((value, name) => ({ [name]: value }), values[path] ?? 50) as PersonJson;

/**
 * Four routes to the same member. Where a record has to exist first, the boss creates it, so that
 * a refusal can only come from the write under test.
 */
const ways: Record<string, (context: Context, path: string) => Promise<unknown>> = {
  "the form": (context, path) => {
    // The mask names just the first part of the path, "cliente" for "cliente.limiteCredito". The
    // guard must therefore look into the member, since the mask alone doesn't say that a limit is
    // being set.
    const { id } = boss.records(PersonSchema).create({ name: "Rita Prado" });
    return post(
      context,
      "/pessoas",
      { id, person: withMember(path), updateMask: { paths: [path.split(".")[0]] } },
      "PUT",
    );
  },
  "a whole record": (context, path) => {
    // No mask is sent here. The id is taken out of the record because it travels beside the person
    // in the request.
    const { id, ...person } = boss.records(PersonSchema).create({ name: "Rita Prado" });
    return post(context, "/pessoas", { id, person: { ...person, ...withMember(path) } }, "PUT");
  },
  "a new record": (context, path) => post(context, "/pessoas", { person: { name: "Nara Dias", ...withMember(path) } }),
  "a file": async (context, path) => {
    // The name holds both the path and the caller, so the row of the boss doesn't meet the one
    // that the salesman has just tried to bring in.
    const name = `Ana ${path} ${context.user.name}`;
    const answer = await post<{ validationErrors?: string[] }>(context, "/pessoas/import", {
      persons: [{ name, ...withMember(path) }],
    });
    // The import reports bad rows in its answer instead of failing. Throwing them makes this route
    // comparable with the other three, which reject.
    if (answer.validationErrors?.length) throw new Error(answer.validationErrors.join());
  },
};

it("each member of a record that decides on money asks for its right, whichever way it is written", async () => {
  // Flattens the guarded list into pairs of record and path, so that a member added there is
  // tested without a change here.
  const members = [...guardedMoney()].flatMap(([record, list]) => list.map(({ path }) => [record, path] as const));
  // The four ways write persons and nothing else. This fails as soon as another kind of record
  // gets a guarded member, and so reminds whoever adds one to write ways for it.
  expect(members.map(([record]) => record)).toEqual(members.map(() => PersonSchema.typeName));
  for (const [, path] of members)
    for (const [way, write] of Object.entries(ways)) {
      // The salesman tries before the boss. That the same write then succeeds for the boss shows
      // that the right was missing, and not that the request was malformed.
      expect(await outcome(write(salesman, path)), `${path} by ${way}`).toMatch(/não pode definir/);
      expect(await outcome(write(boss, path)), `${path} by ${way}`).toBe("done");
    }
});

it("who may not set them registers and corrects people as before", async () => {
  const { id } = boss
    .records(PersonSchema)
    .create({ name: "Lia", vendedor: { comissao: 3 }, cliente: { limiteCredito: 90 } });
  // He reads the record with his own rights and sends back what he got. Members that he may not
  // set are refused only if they change, or else he couldn't correct a note in the record of a
  // colleague.
  const { person } = await post<{ person: PersonJson }>(salesman, `/pessoas/${id}`, {}, "GET");
  await post(salesman, "/pessoas", { id, person: { ...person, obs: "Prefere WhatsApp" } }, "PUT");
  // A commission of 0 gives nobody anything, so a form that sends its empty field along must pass,
  // unlike the 50 of the test before.
  await post(salesman, "/pessoas", { person: { name: "Novo vendedor", vendedor: { comissao: 0 } } });
  // The rate must survive his write: neither may it be refused, nor may it be lost on the way.
  expect(boss.records(PersonSchema).get(id!)).toMatchObject({ obs: "Prefere WhatsApp", vendedor: { comissao: 3 } });
});

/**
 * Enters an order with one line and returns it as the server answers, with the prices that it has
 * worked out. It is not paid yet.
 */
const enter = async (context: Context, line: object) =>
  (await post<{ pedido: PedidoJson }>(context, "/pedidos", { pedido: { tipo: "ped", produtos: [line] } })).pedido;

it("dearer parts raise the price of a kit, and none adds to the stock", async () => {
  const kit = { produtoId: "kit", quantidade: 1, valorUnitario: 75 };
  expect((await enter(salesman, kit)).valorTotal).toBe(75);
  // Replaces the parts of the kit by a single one, while the line still names the price of 75.
  const parts = (produtoId: string, quantidade: number) => ({ ...kit, composicao: [{ produtoId, quantidade }] });
  // Three grinders are 2067, and the two coffees that the register has in the kit were 80. The
  // difference comes on top of the price: 75 + 2067 - 80 = 2062.
  expect((await enter(salesman, parts("grinder", 3))).valorTotal).toBe(75 + 3 * 689 - 80);
  // One coffee instead of two would be 40 less, but cheaper parts don't lower the price of the
  // kit.
  expect((await enter(salesman, parts("coffee", 1))).valorTotal).toBe(75);
  // The grinder is a part of a part here. The outer list still reads as the usual two coffees, so
  // only a reckoning that goes down the whole tree finds it.
  const hidden = {
    ...kit,
    composicao: [{ produtoId: "coffee", quantidade: 2, composicao: [{ produtoId: "grinder", quantidade: 1 }] }],
  };
  // Each of the two coffees is counted as the grinder that it holds: 75 + 2 × 649 = 1373.
  expect((await enter(salesman, hidden)).valorTotal).toBe(75 + 2 * (689 - 40));
  // A negative count would bring goods back into the stock through a sale, and lower the price
  // besides.
  expect(await outcome(enter(salesman, parts("grinder", -5)))).toMatch("no mínimo 0");
  // A lower price for dearer parts needs a release, as any other does.
  const cheap = await enter(salesman, { ...parts("grinder", 3), valorUnitario: 76 });
  // Entering the order at 76 has passed, although its parts make it worth 2062. The refusal comes
  // when it is to be paid, before any goods leave.
  expect(
    await outcome(
      post(salesman, `/pedidos/${cheap.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 76 }] }),
    ),
  ).toMatch("APPROVAL_REQUIRED");
});

it("dearer parts raise the price of a service, also those that come later or hide in another part", async () => {
  const part = { id: "a", tipo: "PRODUTO", itemId: "coffee", quantidade: 1 };
  // The service is worth 110 with one coffee in it. That coffee is covered by the price, so the
  // sums below count only what goes beyond it.
  const { id: servicoId } = boss
    .records(ServicoSchema)
    .create({ nome: "Revisão", valorUnitario: 110, composto: true, composicao: [part] });
  const grinders = { id: "b", tipo: "PRODUTO", itemId: "grinder", quantidade: 3 };
  // Returns three totals: as entered without a word about parts, after the parts were changed, and
  // after they were changed back. The last one shows that a surcharge goes away with the parts
  // that caused it.
  const totals = async (composicao: object[]) => {
    const servicos = [{ id: "s", servicoId, quantidade: 1, valorUnitario: 110 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { tipo: "os", servicos } });
    const change = async (parts: object[]) => {
      // The line is read anew for each change, so the request carries what is stored by then, with
      // the surcharge of the change before. Adding to that price instead of working it out again
      // would show in the third total.
      const [line] = orders(boss).get(pedido.id!).servicos!;
      await post(
        salesman,
        `/pedidos/${pedido.id}/servicos/${line!.id}`,
        { service: { ...line, composicao: parts } },
        "PUT",
      );
      return orders(boss).get(pedido.id!).valorTotal;
    };
    return [pedido.valorTotal, await change(composicao), await change([part])];
  };
  // Three grinders add 3 × 689 = 2067 to the 110, which makes 2177, and the coffee adds nothing.
  expect(await totals([part, grinders])).toEqual([110, 110 + 3 * 689, 110]);
  // The part in between refers to a service that is in no register. Its own price is unknown, and
  // yet the grinders in it have to count.
  const hidden = { id: "c", tipo: "SERVICO", itemId: "unknown", quantidade: 1, composicao: [grinders] };
  expect(await totals([part, hidden])).toEqual([110, 110 + 3 * 689, 110]);
});

it("an order that was left open sells further pieces at the price of today", async () => {
  const products = boss.records(ProdutoSchema);
  const lamp = { nome: "Luminária", un: "UN", situacao: "ATIVO" };
  products.create({ ...lamp, valorUnitario: 100 }, "lamp");
  // Neither order names a price, so both take the 100 that the register has now. There are two of
  // them because the first one is changed by the first check.
  const open = await Promise.all([1, 2].map(() => enter(salesman, { id: "line", produtoId: "lamp", quantidade: 1 })));
  products.update("lamp", { ...lamp, valorUnitario: 200 });
  const more = async ({ id, produtos }: PedidoJson, change: object) => {
    // The line goes back with its stored price of 100 and a count of 10, as a page would send it
    // that was opened before the price rose.
    const product = { ...produtos![0], quantidade: 10, ...change };
    await post(salesman, `/pedidos/${id}/produtos/line`, { product }, "PUT");
    return orders(boss).get(id!).valorTotal;
  };
  // The piece that was ordered keeps its 100, and the nine further ones cost 200 each: 1900.
  // Taking the old price for all ten would make 1000.
  expect(await more(open[0]!, {})).toBe(100 + 9 * 200);
  // With a price named outright, the line falls far below what the nine further pieces cost today.
  // This change is refused at once, without waiting for a payment.
  expect(await outcome(more(open[1]!, { valorUnitario: 99 }))).toMatch("APPROVAL_REQUIRED");
});

/** Sells one thing, and pays what is asked for it, or `cash`. */
const sellFor = async (sold: object, cash?: number, payment: object = {}) => {
  // `tipo` stands before the spread, so a caller may sell another kind of document than a service
  // order.
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { tipo: "os", ...sold } });
  // Without `cash` the total that the server has worked out is paid. `??` lets a sum of 0 through,
  // which `||` would replace by the total.
  const valorPago = cash ?? pedido.valorTotal;
  await post(salesman, `/pedidos/${pedido.id}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago, ...payment }],
  });
  // The state is read from the store and not from the answer: "FECHADO" once the whole is paid,
  // "PENDENTE" as long as something is owed.
  return orders(boss).get(pedido.id!).situacao;
};

it("nothing leaves far below its price: neither a kit, nor goods within a service that is in no register", async () => {
  // The register price is 75. At 70 the kit is less than a tenth cheaper and closes; at 1 it needs
  // a release, though none of its parts was touched.
  const kit = (valorUnitario: number) => ({ produtos: [{ produtoId: "kit", quantidade: 1, valorUnitario }] });
  expect([await sellFor(kit(70)), await outcome(sellFor(kit(1)))]).toEqual([
    "FECHADO",
    expect.stringMatching("APPROVAL_REQUIRED"),
  ]);
  const composicao = [{ tipo: "PRODUTO", itemId: "grinder", quantidade: 1 }];
  // This service has a name and no id, so there is no register price to compare with. The grinder
  // within it costs 689, and that is what the typed price is held against: 700 covers it, 1
  // doesn't.
  const typed = (valorUnitario: number) => ({
    servicos: [{ servicoNome: "Instalação", quantidade: 1, valorUnitario, composicao }],
  });
  expect([await sellFor(typed(700)), await outcome(sellFor(typed(1)))]).toEqual([
    "FECHADO",
    expect.stringMatching("APPROVAL_REQUIRED"),
  ]);
});

it("a salesman spends no customer's letter without the code that she has", async () => {
  const { id, name: nome } = boss.records(PersonSchema).create({ name: "Rita" });
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Carta", tipoPagamento: "CARTA CREDITO", disponivelVenda: true }, "letter");
  // The letter has a number, which people may see, and a code, which only its holder should know.
  const { codigo, numero } = issueLetter(boss, { pessoa: { id, nome }, valor: 689 });
  const sold = { pessoa: { id, nome }, produtos: [{ produtoId: "grinder", quantidade: 1, valorUnitario: 689 }] };
  // Pays the whole price with whatever is given as the letter. An empty word and the number get
  // the same refusal, so knowing that a letter exists doesn't help to spend it.
  const by = (cartaCreditoId: string) => outcome(sellFor(sold, 689, { formaPagamentoId: "letter", cartaCreditoId }));
  expect([await by(""), await by(String(numero)), await by(codigo!)]).toEqual([
    expect.stringMatching("Informe o código"),
    expect.stringMatching("Informe o código"),
    "done",
  ]);
  // The sale was just paid with the code, but the stored orders mustn't show it to whoever reads
  // them.
  expect(JSON.stringify(orders(boss).list())).not.toMatch(codigo!);
  // Who may only look at letters does not read it either.
  const seen = await post(makeCashier("olga"), "/cartas-credito/list", { filter: { main: "Rita" } });
  // The number proves that the list did find the letter. Without that, the next check would also
  // pass on an empty answer.
  expect(seen).toMatchObject({ cartaCreditoList: [{ numero }] });
  expect(JSON.stringify(seen)).not.toMatch(codigo!);
});

it("her cashback pays once she agrees herself, by the mail that she gets, or somebody who looks after it", async () => {
  const contacts = [{ id: "1", email: "lia@x.example" }];
  const { id: personId = "", name: nome } = boss.records(PersonSchema).create({ name: "Lia Prado", contacts });
  const wallet = {
    nome: "Cashback",
    tipoPagamento: "CARTEIRA DIGITAL",
    usarCarteiraCashback: true,
    disponivelVenda: true,
  };
  boss.records(PaymentMethodSchema).create(wallet, "wallet");
  // Cashback is counted in hundredths, unlike the sums of an order: 8000 are R$ 80,00, enough for
  // two coffees at 40.
  creditCashback(boss, { personId }, { originId: "earlier", amount: 8000, isReturned: true });
  const sold = {
    pessoa: { id: personId, nome },
    produtos: [{ produtoId: "coffee", quantidade: 1, valorUnitario: 40 }],
  };
  const sale = async () => (await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: sold })).pedido.id!;
  // Returns what came of the payment instead of throwing, since the same call is expected to fail
  // first and to succeed later.
  const pay = (id: string) =>
    outcome(post(salesman, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "wallet", valorPago: 40 }] }));
  // Two equal sales by the same customer. The second one exists to show that it can't use what she
  // grants for the first.
  const [first, second] = [await sale(), await sale()];
  // This try has to come before the request below: it is the first sale, and no other, that is
  // under way when she is asked.
  expect(await pay(first)).toMatch("APPROVAL_REQUIRED");
  const approval = { type: "financeiro.cashback.altera", recordId: personId, scope: { valor: 40 } };
  await post(salesman, "/approvals", { approval });
  // She is asked through the address in her record. The salesman, who makes the request, gets no
  // link himself.
  const [mail] = mailsTo(shop.store, "lia@x.example");
  // A context with nothing but the store, that is, without a user or a company. The token alone
  // has to show whose consent it is.
  const visitor = new Context(shop.store);
  // The mail has no token of its own to read; it is the last part of the path to which its button
  // leads.
  const token = mail!.action!.path.split("/").at(-1);
  expect(await post(visitor, "/public/consentimento", { token })).toMatchObject({
    text: expect.stringMatching(/vai usar R\$\s40,00 do seu cashback/),
  });
  await post(visitor, "/public/consentimento/decisao", { token, approved: true });
  // Her word holds for this sale alone.
  expect([await pay(second), await pay(first)]).toEqual([expect.stringMatching("APPROVAL_REQUIRED"), "done"]);
  // She also hears of the use afterwards, with what is left: 80 less 40 makes 40.
  expect(mailsTo(shop.store, "lia@x.example").map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/usou R\$\s40,00 do seu cashback. Restam R\$\s40,00/),
  );
});

it("what was agreed to is used up by what it pays: a letter, cashback or credit of one sale", async () => {
  const methods = boss.records(PaymentMethodSchema);
  const offered = { disponivelVenda: true };
  // Three methods that spend something of the customer's or trust her with money. Each asks for a
  // release of its own kind, but the rule under test is the same for them.
  const ways = [
    { nome: "Carta", tipoPagamento: "CARTA CREDITO", ...offered },
    { nome: "Cashback", tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true, ...offered },
    { nome: "Fiado", tipoPagamento: "CREDIARIO", lancarContasReceber: true, ...offered },
  ];
  // No sale below names this customer. Her record only has to be there, so that the company is one
  // that sets limits for credit.
  boss.records(PersonSchema).create({ name: "Com limite", cliente: { limiteCredito: 500 } });
  for (const way of ways) {
    const { id: formaPagamentoId } = methods.create(way);
    // The salesman registers her himself, so nobody with the right to give credit has vouched for
    // her.
    const { person } = await post<{ person: PersonJson }>(salesman, "/pessoas", {
      person: { name: `Eva ${way.nome}` },
    });
    const pessoa = { id: person.id, nome: person.name };
    issueLetter(boss, { pessoa, valor: 689 });
    // The letter takes 689 and the cashback 689_00, because the latter counts hundredths. She gets
    // both whatever the method is, so a lack of funds can't be the reason for a refusal.
    creditCashback(boss, { personId: person.id! }, { originId: way.nome, amount: 689_00, isReturned: true });
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { pessoa, produtos } });
    // Takes several sums, to pay with the same method more than once in a single call.
    const pay = (...amounts: number[]) => {
      const payments = amounts.map((valorPago) => ({ formaPagamentoId, valorPago }));
      return post(salesman, `/pedidos/${pedido.id}/payments`, { payments });
    };
    // The refusal is wanted here: it tells which release is missing. If the payment went through,
    // there would be no details to read, and the test would stop at the next line.
    const refused = (await pay(53).catch((error: Refusal) => error)) as Refusal;
    // The scope comes as text within the metadata and has to be parsed before it can be sent back
    // as a request. Nothing is made up here, so the test follows a page that asks for just what
    // was refused.
    const { type, scope } = refused.details[0]!.metadata as Record<string, string>;
    const asked = { type, recordId: person.id, scope: JSON.parse(scope!) as object };
    const { approval } = await post<{ approval: ApprovalJson }>(salesman, "/approvals", { approval: asked });
    await post(boss, `/approvals/${approval.id}/decide`, { approved: true });
    // The release is for 53. Twice 53 in one call goes beyond it and is refused without using it
    // up; then 50 and 3 spend it to the last, and 1 more finds nothing left. The order of the four
    // calls matters.
    const outcomes = [await outcome(pay(53, 53)), await outcome(pay(50)), await outcome(pay(3)), await outcome(pay(1))];
    const no = expect.stringMatching("APPROVAL_REQUIRED") as string;
    expect(outcomes, way.nome).toEqual([no, "done", "done", no]);
  }
});

it("a little of her cashback pays at once, and who looks after cashback reads how much each colleague has used", async () => {
  const { id: personId = "", name: nome } = boss.records(PersonSchema).create({ name: "Nair Luz" });
  // R$ 80,00 in hundredths, far more than is spent here, so the third payment doesn't fail for
  // want of cashback.
  creditCashback(boss, { personId, personName: nome }, { originId: "earlier", amount: 8000, isReturned: true });
  const coffee = { produtoId: "coffee", quantidade: 1, valorUnitario: 40 };
  const sold = { pessoa: { id: personId, nome }, produtos: [coffee] };
  // Each call opens a new sale, so the sums are added up across sales and can't be kept small by
  // splitting them.
  const pay = async (valorPago: number) => {
    const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: sold });
    return outcome(
      post(salesman, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "wallet", valorPago }] }),
    );
  };
  // 12 and 18 make 30 and pass without a release. One more would make 31, and so even that single
  // real is refused.
  expect([await pay(12), await pay(18), await pay(1)]).toEqual([
    "done",
    "done",
    expect.stringMatching("APPROVAL_REQUIRED"),
  ]);
  const told = inboxOf(boss, boss.user.id!).filter(({ title }) => title?.includes("cashback"));
  // One notice with the sum of 30, and not one for each payment. The refused real isn't in it.
  expect(told.map(({ title }) => title)).toEqual([
    expect.stringMatching(/: R\$\s30,00 usados do cashback de clientes hoje/),
  ]);
});

it("a payment counts as what was paid, whatever interest the page says was in it", async () => {
  const grinder = { produtos: [{ produtoId: "grinder", quantidade: 1, valorUnitario: 689 }] };
  // Interest of -680 within a payment of 9 would make it look as if 9 + 680 = 689 had gone towards
  // the price. Only the 9 count, so the sale stays open; the second one, paid in full, closes.
  expect([await sellFor(grinder, 9, { encargosValor: -680 }), await sellFor(grinder)]).toEqual(["PENDENTE", "FECHADO"]);
});

/** Members that the system works out, in what callers send. */
const workedOut = {
  sale: ["valorSubtotal", "valorTotal", "valorTotalPago", "divida", "comissaoValor", "valorNotas", "valorAbatido"],
  line: [
    ...(["descontoRegras", "descontoRateado", "valorSubtotal", "valorTotal", "valorUnitarioOriginal"] as const),
    ...(["valorPartes", "custoUnitario", "comissaoValor", "comissaoPercentual", "quantidadeDevolvida"] as const),
  ],
  payment: ["valorLiquido", "descontoValor", "encargosValor", "moedaCotacao", "valorTipoMoeda", "adquirenteTaxaValor"],
  returned: ["valorUnitario", "total", "valorImpostos"],
} satisfies {
  /**
   * Tied to the schema's member names, so a misspelt or renamed member becomes a type error. As
   * plain text the list would go on sending something that nobody reads, and the test would pass
   * without testing it.
   */
  sale: (keyof PedidoJson)[];
  line: (keyof PedidoProdutoJson)[];
  payment: (keyof PedidoPagamentoJson)[];
  returned: (keyof DevolucaoProdutoJson)[];
};

it("what the system works out itself follows no caller's word", async () => {
  // Runs one trade from the order to the return. Without a value the worked-out members are left
  // out, which gives the result that the other runs have to match.
  const trade = async (value?: number) => {
    // Gives each of the named members the same value.
    const said = (members: readonly string[]) =>
      value === undefined ? {} : Object.fromEntries(members.map((name) => [name, value]));
    const produtos = [{ id: "1", produtoId: "grinder", quantidade: 1, ...said(workedOut.line) }];
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", {
      pedido: { ...said(workedOut.sale), produtos },
    });
    // The line is sent a second time, because a change goes another way than a new order and has
    // to reject the same members.
    const product = { ...pedido.produtos![0], ...said(workedOut.line) };
    await post(boss, `/pedidos/${pedido.id}/produtos/1`, { product }, "PUT");
    // The spread comes last, so it would win over an equal member before it. None of the lists
    // holds `valorPago`, and the true payment of 689 stays.
    const payment = { formaPagamentoId: "cash", valorPago: 689, ...said(workedOut.payment) };
    await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [payment] });
    // The return takes its price from the sale: one grinder gives back 689, whatever
    // `valorUnitario` and `total` say.
    const { devolucao } = await post<{ devolucao: DevolucaoJson }>(boss, "/devolucao", {
      devolucao: {
        vendaId: pedido.id,
        produtos: [{ vendaItemId: "1", quantidade: 1, ...said(workedOut.returned) }],
      },
    });
    const { situacao, valorTotal, comissaoValor = 0 } = orders(boss).get(pedido.id!);
    return [situacao, valorTotal, comissaoValor, devolucao.total];
  };
  // The boss makes the calls, so no right is lacking and nothing is refused. The members are
  // simply passed over, and too little as well as too much ends in the same four results.
  for (const value of [undefined, -600, 600]) expect(await trade(value)).toEqual(["FECHADO", 689, 0, 689]);
});

it("nobody gives himself the name of a colleague, or that by which customers are known", async () => {
  // He renames himself, which needs no right to change users. That is why the name itself has to
  // be examined.
  const name = (text: string, who = salesman) => post(who, "/users", { id: "bruno", user: { name: text } }, "PUT");
  // Nor by way of a company of his own.
  for (const who of [salesman, shop.as("bruno", "sua")])
    for (const alike of ["loja.admin", "loja.  admin", "loja.\u200badmin", "Ioja.adrnin"])
      expect(await outcome(name(alike, who))).toMatch("outra pessoa da equipe");
  // A letter from another script stands in this name, though it looks the same on the screen. It
  // gets an answer of its own, which tells what to correct, and not the one about a colleague.
  expect(await outcome(name("lojа.admin"))).toMatch("nosso alfabeto");
  // This name is accepted, and it is the one to worry about next: it looks like that of a customer
  // who has signed in to the portal.
  await name("Bruno (portal)");
  const person = boss.records(PersonSchema).create({ name: "Rita", contacts: [{ id: "1", email: "rita@x.example" }] });
  const contacts = [{ id: "1", email: "bruno@x.example" }];
  // The context is fetched again after the renaming, so that the write is signed with the new
  // name.
  await post(shop.as("bruno"), "/pessoas", { id: person.id, person: { ...person, contacts } }, "PUT");
  // His change of the address went through, but it is not proven as hers. What counts is who has
  // written it, and not what the writer is called.
  expect(provenAddress(boss, boss.records(PersonSchema).get(person.id!), "email")).toBe("rita@x.example");
});

it("nobody takes over a colleague's sale by opening it again", async () => {
  // Two sellers with the same rate, so the only thing to gain is whose commission it becomes.
  const [colleague, own] = ["Caio", "Bruno"].map((name) => {
    const { id } = boss.records(PersonSchema).create({ name, vendedor: { comissao: 10 } });
    return { id, nome: name };
  });
  const produtos = [{ produtoId: "coffee", quantidade: 1, valorUnitario: 40 }];
  const sale = { tipo: "ped", vendedor: colleague, produtos };
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: sale });
  const { id } = pedido;
  const payments = [{ id: "first", formaPagamentoId: "cash", valorPago: 40 }];
  await post(salesman, `/pedidos/${id}/payments`, { payments });
  // The sale has been paid once, and the cancelled payment opens it again. From then on it looks
  // like any open order, but somebody has already earned its commission.
  await post(salesman, `/pedidos/${id}/payments/first/cancel`, { reason: "Pagou de outra forma" });
  const [line] = orders(boss).get(id!).produtos!;
  // The seller may be changed for the order or for a single line, and both have to be closed to
  // him.
  const ways = [
    [`/pedidos/${id}`, { pedido: { vendedor: own }, updateMask: { paths: ["vendedor"] } }],
    [`/pedidos/${id}/produtos/${line!.id}`, { product: { ...line, vendedorId: own!.id } }],
  ] as const;
  for (const [path, body] of ways) expect(await outcome(post(salesman, path, body, "PUT"))).toMatch("de quem vendeu");
  const { pedido: other } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: sale });
  const ids = [id, other.id];
  // The other order was never paid. Joined with the first one it makes a new document, which must
  // not forget that a part of it had been sold before.
  const { pedido: merged } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos/mescla", { tipo: "ped", ids });
  const [, body] = ways[0];
  expect(await outcome(post(salesman, `/pedidos/${merged.id}`, body, "PUT"))).toMatch("de quem vendeu");
  // The same request passes for the boss, so it is a matter of rights and the change as such is
  // possible.
  expect(await outcome(post(boss, `/pedidos/${merged.id}`, body, "PUT"))).toBe("done");
});

it("lending asks for the right to custodies, and what was lent is followed", async () => {
  const lent = { produtoId: "grinder", quantidade: 1, comodato: true };
  expect(await outcome(enter(salesman, lent))).toMatch("não pode emprestar");
  // Goods on loan cost nothing, so the total is expected to be 0. The default covers an answer
  // that leaves a zero out.
  const { id, valorTotal = 0 } = await enter(boss, lent);
  const active = () => boss.records(CustodiaSchema).list({ match: { status: "CUSTODIA_STATUS_ATIVA" } });
  // The loan leaves a trace beside the order: one active custody of the same product.
  expect([valorTotal, active().map(({ produtoId }) => produtoId)]).toEqual([0, ["grinder"]]);
  // What was lent does not become something else, or more of it.
  const [line] = orders(boss).get(id!).produtos!;
  // The line goes back whole with one change, so it still says that it is a loan. A plain note
  // must pass although he may not lend.
  const change = (product: object) =>
    outcome(post(salesman, `/pedidos/${id}/produtos/${line!.id}`, { product: { ...line, ...product } }, "PUT"));
  expect(await change({ observacao: "Com a caixa" })).toBe("done");
  for (const more of [{ quantidade: 2 }, { produtoId: "coffee" }])
    expect(await change(more)).toMatch("não pode emprestar");
  await post(boss, `/pedidos/${id}/cancel`, { reason: "O cliente desistiu" });
  // With the order gone, nobody has the goods any more. A custody that stayed active would ask the
  // customer for them.
  expect(active()).toEqual([]);
});

it("a file brings neither prices nor commissions nor payments that its sender may not give", async () => {
  // The orders of a file travel as text within the request, so they don't pass through the checks
  // that a typed order gets from the schema.
  const file = (order: object) => ({ tipo: "ped", importPedido: true, data: JSON.stringify([order]) });
  const produtos = [{ produtoId: "grinder", quantidade: 1, valorUnitario: 10, comissaoPercentual: 90 }];
  await post(salesman, "/pedidos/importa", file({ numero: 9701, situacao: "PENDENTE", produtos }));
  const order = orders(boss).first({ match: { numero: 9701 } })!;
  // The price of 10 came in, but beside it stands the 689 of the register. Without that original
  // price, the line would seem to be sold at its usual price.
  expect(order.produtos).toMatchObject([{ valorUnitarioOriginal: 689 }]);
  expect(order.produtos![0]!.comissaoPercentual ?? 0).toBe(0);
  // So the discount is noticed when the order is paid, as it would be for one that he had typed.
  expect(
    await outcome(
      post(salesman, `/pedidos/${order.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 10 }] }),
    ),
  ).toMatch("APPROVAL_REQUIRED");

  // A line may be stopped in two places: when the file is read, or when the order that it made is
  // paid. This returns the answer from whichever comes, so the checks below needn't know where.
  const refusals = async (numero: number, line: object, situacao = "PENDENTE") => {
    const produtos = [{ produtoId: "grinder", quantidade: 1, valorUnitario: 689, ...line }];
    const answer = await post<{ report: { htmlReport: string } }>(
      salesman,
      "/pedidos/importa",
      file({ numero, situacao, produtos }),
    );
    // Without an order the empty object leaves `id` undefined, and the report of the import is
    // returned instead.
    const { id, valorTotal } = orders(boss).first({ match: { numero } }) ?? {};
    const payments = [{ formaPagamentoId: "cash", valorPago: valorTotal }];
    return id ? outcome(post(salesman, `/pedidos/${id}/payments`, { payments })) : answer.report.htmlReport;
  };
  expect(await refusals(9703, { comodato: true })).toMatch("não pode emprestar");
  // Both members say 600. If `descontoRegras` were believed, the discount would seem to come from
  // a rule of the company, which needs no release.
  expect(await refusals(9704, { descontoValor: 600, descontoRegras: 600 })).toMatch("APPROVAL_REQUIRED");
  // Without a product id there is no price to compare with, so an item that is known by its name
  // alone is turned away.
  expect(await refusals(9706, { produtoId: "", nome: "Moedor usado", valorUnitario: 1 })).toMatch(
    "não está no cadastro",
  );
  // The state in small letters is none of those that exist. It must not be taken over, as an order
  // with an unknown state would escape the rules for open and closed ones.
  expect(await refusals(9705, { valorUnitario: 10 }, "fechado")).toMatch("Não existe a situação");

  const pagamentos = [{ formaPagamentoId: "cash", valorPago: 10, situacao: "EFETIVADO" }];
  const paid = { numero: 9702, situacao: "FECHADO", produtos, pagamentos };
  const { report } = await post<{ report: { htmlReport: string } }>(salesman, "/pedidos/importa", file(paid));
  // An order that comes already paid would skip the payment, where the price is checked. It is
  // refused as a whole, and no open order is left behind.
  expect([report.htmlReport, orders(boss).exists({ match: { numero: 9702 } })]).toEqual([
    expect.stringMatching("permissão"),
    false,
  ]);
});

it("a sale is paid with what the company offers in sales, and not with its other methods", async () => {
  const grinder = { produtos: [{ produtoId: "grinder", quantidade: 1, valorUnitario: 689 }] };
  const methods = boss.records(PaymentMethodSchema);
  // The method lacks `disponivelVenda`. It also moves no cash, so a sale paid with it would close
  // without any money coming in.
  methods.create({ nome: "Permuta da diretoria", tipoPagamento: "OUTROS", naoMovimentaCaixa: true }, "barter");
  expect(await outcome(sellFor(grinder, 689, { formaPagamentoId: "barter" }))).toMatch("não é oferecida nas vendas");
});

it("a price table that is for certain customers counts for them alone", async () => {
  const { id: clienteId = "", name: nome } = boss.records(PersonSchema).create({ name: "Funcionária" });
  const itens = [{ produtoId: "coffee", preco: 1 }];
  const table = { nome: "Funcionários", clientes: [{ clienteId }], itens };
  // The same table twice: one that applies by itself and one that somebody chooses. Naming its id
  // must not help in either case.
  const tables = (["APLICACAO_AUTOMATICA", "APLICACAO_MANUAL"] as const).map(
    (aplicacao) => boss.records(TabelaPrecoSchema).create({ ...table, aplicacao }).id!,
  );
  // The table is named both in the order and in the line, since either could bring its prices.
  const total = async (tabelaPreco: string, order: object) => {
    const produtos = [{ produtoId: "coffee", quantidade: 1, tabelaPreco }];
    return (await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { ...order, tabelaPreco, produtos } }))
      .pedido.valorTotal;
  };
  for (const id of tables)
    expect([await total(id, {}), await total(id, { pessoa: { id: clienteId, nome } })]).toEqual([40, 1]);
});

it("a new customer buys on credit once somebody who may give it agrees, and pays within the time that people remember", async () => {
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create({
    nome: "Crediário",
    tipoPagamento: "CREDIARIO",
    lancarContasReceber: true,
    disponivelVenda: true,
  });
  // A record with a limit, so that the company is one that looks at credit. The customer below has
  // none.
  boss.records(PersonSchema).create({ name: "Com limite", cliente: { limiteCredito: 500 } });
  const { person } = await post<{ person: PersonJson }>(salesman, "/pessoas", { person: { name: "João de Tal" } });
  const sold = { pessoa: { id: person.id, nome: person.name }, produtos: [{ produtoId: "grinder", quantidade: 1 }] };
  // Pays the total of the moment on credit; `payment` adds the terms, such as instalments or their
  // due dates.
  const buy = (payment: object = {}) => outcome(sellFor(sold, undefined, { formaPagamentoId, ...payment }));
  expect(await buy()).toMatch("APPROVAL_REQUIRED");
  // What the system writes into his record, as when he signs in to the portal, vouches for nobody.
  new Context(shop.store, { orgId: "loja" }).records(PersonSchema).update(person.id!, { ...person, obs: "Portal" });
  // The write before this was made without a user. It touches her record, but no person has looked
  // at it.
  expect(await buy()).toMatch("APPROVAL_REQUIRED");
  // Nor does a joint change, by whomever.
  const { id: seller } = boss.records(PersonSchema).create({ name: "Nova", tags: [{ value: "salesman" }] });
  // A joint change reaches many records at once, so it doesn't show that the boss knows this
  // customer, even though he is the one who makes it.
  await post(boss, "/pessoas/batch-update", { filter: { ids: [person.id] }, seller: { id: seller } });
  expect(await buy()).toMatch("APPROVAL_REQUIRED");
  // Here the boss saves this one record himself, and from now on the credit is given without a
  // release.
  await post(boss, "/pessoas", { id: person.id, person: { ...person, obs: "Conhecido da casa" } }, "PUT");
  const later = { parcelas: [{ vencimento: "2099-12-31T12:00:00Z" }] };
  // Credit is granted by now, so these refusals are about time alone. A far due date and a long
  // row of instalments come to the same; twelve of them are fine.
  for (const late of [later, { numeroParcelas: 300 }]) expect(await buy(late)).toMatch("tarde demais");
  expect(await buy({ numeroParcelas: 12 })).toBe("done");
  // Nor by the due date of a contract, which this is not. Nor has anybody left a machine with it.
  const asContract = { ...sold, contract: { dueDate: "2099-12-31T12:00:00Z" }, os: { modelo: "Italiana" } };
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: asContract });
  // Both members are dropped from the order rather than refused. A due date that came in by way of
  // the contract would get round the check above.
  expect([pedido.contract, pedido.os]).toEqual([undefined, undefined]);
});

it("nobody is asked again about the credit of a customer who has paid as much before", async () => {
  const { person } = await post<{ person: PersonJson }>(salesman, "/pessoas", { person: { name: "Freguesa" } });
  const pessoa = { id: person.id, nome: person.name };
  // Uses the method that the test before has created, and so depends on running after it.
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).first({ match: { nome: "Crediário" } })!;
  const buy = (produtoId: string) =>
    outcome(sellFor({ pessoa, produtos: [{ produtoId, quantidade: 1 }] }, undefined, { formaPagamentoId }));
  expect(await buy("coffee")).toMatch("APPROVAL_REQUIRED");
  // A debt of 100 that is paid in cash. This is the history on which the next purchases rest.
  await post(boss, "/contas/add-pagamento", {
    id: await makeDebt(pessoa),
    pagamento: { formaPagamentoId: "cash", valor: 100 },
  });
  // The coffee costs 40 and lies within the 100 that she has paid before. The grinder at 689 goes
  // beyond it and is asked about again.
  expect([await buy("coffee"), await buy("grinder")]).toEqual(["done", expect.stringMatching("APPROVAL_REQUIRED")]);
});

it("a customer's credit does not become somebody else's by another CPF in his record", async () => {
  const cpfCnpj = "52998224725";
  const people = boss.records(PersonSchema);
  const debtor = people.create({ name: "Devedora", cpfCnpj });
  // Gives her an open debt of 100. The second customer in `known` owes nothing but has a limit,
  // which ties credit to a record just as well.
  await makeDebt({ id: debtor.id, nome: "Devedora" });
  const known = [
    debtor,
    people.create({ name: "Com limite", cpfCnpj: "39053344705", cliente: { limiteCredito: 900 } }),
  ];
  const change = (who: Context, person: PersonJson) => post(who, "/pessoas", { id: person.id, person }, "PUT");
  // Emptying the number is tried as well as exchanging it, since a record without one could get
  // another in a second step.
  for (const person of known)
    for (const other of ["11144477735", ""])
      expect(await outcome(change(salesman, { ...person, cpfCnpj: other }))).toMatch("tem crédito na empresa");
  // The boss may correct the number. It also sets the old one free, which the end of this test
  // uses for a new customer.
  await change(boss, { ...debtor, cpfCnpj: "11144477735" });
  // Nor by another name unseen; who marries keeps the first one.
  const renamed = async (name: string) => {
    // Reads the record anew, so that the name is the only thing that differs from what is stored.
    await change(salesman, { ...people.get(debtor.id!), name });
    return inboxOf(boss, "loja.admin").filter(({ title }) => title!.includes("que compra a prazo, agora se chama"));
  };
  // A surname added or a title put in front leaves her first name in place, and nobody is told.
  expect([await renamed("Devedora Souza"), await renamed("Dona Devedora")]).toEqual([[], []]);
  // Now nothing of the first name is left. The notice starts from "Devedora" and not from the name
  // before this one, so small steps don't hide where it began.
  expect((await renamed("Outra Souza")).map(({ title }) => title)).toEqual([
    "Devedora, que compra a prazo, agora se chama Outra Souza",
  ]);
  // Nobody hears of it who has bought nothing yet.
  const newcomer = people.create({ name: "Cliente do balcão", contacts: [{ id: "1", email: "novo@x.example" }] });
  await change(salesman, { ...newcomer, name: "João Novo" });
  // The newcomer has a mailbox but no purchase, so the change of his name concerns nobody.
  expect(mailsTo(shop.store, "novo@x.example")).toEqual([]);
  // Whoever is known by a phone alone hears there that another one counts.
  const reached = async (phone: string) =>
    change(salesman, { ...people.get(debtor.id!), contacts: [{ id: "1", phone }] });
  // The first number is new, the second is the same one written differently, and the third is
  // another. Only the last step is a change.
  for (const phone of ["31977770001", "(31) 97777-0001", "31977770002"]) await reached(phone);
  const told = (phone: string) => mailsTo(shop.store, phone).map(({ subject }) => subject);
  // The message goes to the old number, since whoever has the new one may be the person that made
  // the change. One message also proves that the other spelling didn't count.
  expect(told("(31) 97777-0001")).toEqual(["Seu telefone no cadastro de Loja mudou"]);
  const contacts = [{ id: "1", phone: "31977770002", email: "caixadois@x.example" }];
  await change(salesman, { ...people.get(debtor.id!), contacts });
  // She had a phone alone until now. A mailbox that comes beside it could speak for her, so the
  // phone hears of it.
  expect(told("31977770002")).toEqual(["Seu e-mail no cadastro de Loja mudou"]);
  // And whoever gets the boletos of a company hears when somebody else does.
  const billing = { id: "2", email: "financeiro2@x.example", receivesBilling: true };
  await change(salesman, { ...people.get(debtor.id!), contacts: [...contacts, billing] });
  // The first mailbox is unchanged, but another one gets the bills from now on.
  expect(told("caixadois@x.example")).toEqual(["Seu e-mail no cadastro de Loja mudou"]);
  await change(salesman, { ...people.get(debtor.id!), contacts: [{ ...contacts[0], phone: "31999990001" }, billing] });
  expect(told("caixadois@x.example")).toContain("Seu telefone no cadastro de Loja mudou");
  // A further one proves her as well one day.
  const count = () => told("caixadois@x.example").length;
  // The messages so far are counted, because the earlier steps have filled this mailbox already.
  const before = count();
  const further = { id: "3", email: "trabalho@x.example" };
  await change(salesman, {
    ...people.get(debtor.id!),
    contacts: [{ ...contacts[0], phone: "31999990001" }, billing, further],
  });
  expect(count()).toBe(before + 1);
  // Takes the number that the boss has removed from the debtor. This customer has neither a debt
  // nor a limit.
  const { person } = await post<{ person: PersonJson }>(salesman, "/pessoas", { person: { name: "Nova", cpfCnpj } });
  // So the salesman may correct it freely: the rule protects credit, and not the number itself.
  expect(await outcome(change(salesman, { ...person, cpfCnpj: "15350946056" }))).toBe("done");
});

it("nobody takes over a seller's record and rate, and sellers hear who has taken their items and customers", async () => {
  const user = { name: "Vera", email: "vera@x.example", username: "vera", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "sales") } }, "vera");
  const tags = [{ value: "salesman" }];
  const people = boss.records(PersonSchema);
  // `usuarioId` ties the first record to the user vera, who can be told of things. The second
  // seller has no user.
  const [vera, other] = [
    people.create({ name: "Vera", tags, usuarioId: "vera", vendedor: { comissao: 10 } }),
    people.create({ name: "Hugo", tags, vendedor: { comissao: 3 } }),
  ];
  const change = (person: PersonJson) => post(salesman, "/pessoas", { id: person.id, person }, "PUT");
  // The record pays 10 percent to whoever it belongs to. Under his own name it would bring him
  // that rate, so the name is closed to him, while a note on the next line isn't.
  expect(await outcome(change({ ...vera, name: "Bruno" }))).toMatch("PERMISSION_DENIED");
  expect(await outcome(change({ ...vera, obs: "Folga às segundas" }))).toBe("done");

  const cliente = { vendedorId: vera!.id, vendedorNome: "Vera" };
  const customer = people.create({ name: "Rosa", cliente });
  const his = { vendedorId: other!.id, vendedorNome: "Hugo" };
  // The customer goes over from one seller to the other. This is allowed, and is therefore told.
  await change({ ...customer, cliente: his });
  // Or registers one of hers once more.
  people.create({ name: "Padaria", cliente, contacts: [{ phone: "(31) 98888-4321" }] });
  const person = { name: "Padaria Ltda", cliente: his, contacts: [{ phone: "31988884321" }] };
  // A second record for the same phone, written without brackets and dash. It has the other
  // seller, so it takes the customer away just as a change would, and counts as one.
  await post(salesman, "/pessoas", { person });
  const produtos = [{ id: "line", produtoId: "coffee", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("vera"), "/pedidos", { pedido: { produtos } });
  // Only the seller of the line is changed, and not that of the order.
  const product = { ...pedido.produtos![0], vendedorId: other!.id };
  await post(salesman, `/pedidos/${pedido.id}/produtos/line`, { product }, "PUT");
  const { notifications } = await post<{ notifications: { title: string }[] }>(
    shop.as("vera"),
    "/notifications/inbox",
    {},
  );
  // Sorted, because the order in which the notices come doesn't matter. The two customers share
  // one notice, though one was changed and the other registered anew.
  expect(notifications.map(({ title }) => title).sort()).toEqual([
    "2 clientes seus agora são de Hugo",
    expect.stringMatching(/^Itens seus em Pedido Nº \d+ agora são de outro vendedor/),
  ]);
});

it("neither an item entered anew nor customers without a seller bring a commission unseen", async () => {
  const people = boss.records(PersonSchema);
  const tags = [{ value: "salesman" }];
  // From here on the salesman is a seller himself, so he has something to gain. The record is
  // removed again before the last check.
  const own = people.create({ name: "Bruno", tags, usuarioId: "bruno", vendedor: { comissao: 3 } });
  const vera = people.first({ match: { name: "Vera" } })!;
  // Archived notices are included, so a notice counts whether or not it still calls for attention.
  const inbox = async (context: Context) =>
    (
      await post<{ notifications: { title: string }[] }>(context, "/notifications/inbox", { includeArchived: true })
    ).notifications.map(({ title }) => title);
  const produtos = [{ id: "hers", produtoId: "coffee", quantidade: 1 }];
  const vendedor = { id: vera.id, nome: "Vera" };
  const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("vera"), "/pedidos", {
    pedido: { produtos, vendedor },
  });
  const product = { produtoId: "coffee", quantidade: 1, vendedorId: own.id };
  await post(salesman, `/pedidos/${pedido.id}/produtos`, { product });
  // The same product stands in the order under his name by now, and her line goes. No line has
  // changed its seller, and yet the sale has, so she hears of it as before.
  await post(salesman, `/pedidos/${pedido.id}/produtos/hers`, {}, "DELETE");
  expect(await inbox(shop.as("vera"))).toContainEqual(
    expect.stringContaining(`Itens seus em Pedido Nº ${pedido.numero} agora são de outro vendedor`),
  );

  // Whichever way he writes them: together, one by one, or as a file that completes the register.
  const [first, second, third, fourth] = ["Ivo", "Iara", "Iolanda", "Inês"].map((name) => people.create({ name }));
  // This seller has no user, so nobody can be told in his place, and the boss has to hear of it.
  const gone = people.create({ name: "Zeca", tags, vendedor: { comissao: 3 } });
  const lonely = people.create({ name: "Igor", cliente: { vendedorId: gone.id } });
  const cliente = { vendedorId: own.id, vendedorNome: "Bruno" };
  await post(salesman, "/pessoas/batch-update", { filter: { ids: [first!.id] }, seller: { id: own.id } });
  await post(salesman, "/pessoas", { id: second!.id, person: { ...second, cliente } }, "PUT");
  // One by a joint change and one by the form, gathered in one notice for the boss.
  expect(await inbox(boss)).toContain("2 clientes sem vendedor agora são de Bruno");
  // Names that are in the register already, this time with a seller. The import completes those
  // records instead of making new ones.
  await post(salesman, "/pessoas/import", {
    persons: [third, fourth].map(({ name }: PersonJson) => ({ name, cliente })),
  });
  await post(salesman, "/pessoas", { id: lonely.id, person: { ...lonely, cliente } }, "PUT");
  // The two from the file raise the count from 2 to 4 in the same notice; the earlier wording is
  // gone. The customer who had another seller stands in a notice of her own, with the singular.
  expect((await inbox(boss)).filter((title) => / agora (é|são) de Bruno$/.test(title)).sort()).toEqual([
    "1 cliente de outro vendedor agora é de Bruno",
    "4 clientes sem vendedor agora são de Bruno",
  ]);
  people.remove(own.id!);
  // Nor does whoever is no seller himself give a friend the customers of one who doesn't use the system.
  const { id: hers = "" } = people.create({ name: "Ivone", cliente: { vendedorId: gone.id } });
  // He has no seller's record any more and gives the customer to somebody else. The boss is told
  // all the same, since the rule doesn't ask who gains by it.
  await post(salesman, "/pessoas/batch-update", { filter: { ids: [hers] }, seller: { id: vera.id } });
  expect(await inbox(boss)).toContain("1 cliente de outro vendedor agora é de Vera");
});

it("only an authorization has the prices of an agreement", async () => {
  const { id: serviceId = "" } = boss.records(ServicoSchema).create({ nome: "Consulta", valorUnitario: 300 });
  // The agreement sets a price of 0 and passes on 200, so both would show at once if a plain order
  // could use it.
  boss.records(PartnershipServiceSchema).create({ partnershipId: "clinic", serviceId, amount: 0, commission: 200 });
  const servicos = [{ servicoId: serviceId, quantidade: 1 }];
  // An ordinary service order that merely names the partnership.
  const named = { tipo: "os", partnership: { partnershipId: "clinic" }, servicos };
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: named });
  // It costs the usual 300, and nothing is passed on.
  expect([pedido.valorTotal, pedido.servicos![0]!.repasseValor ?? 0]).toEqual([300, 0]);
});

it("what goes on to a professional is agreed with him, and a variation is one of its own product", async () => {
  const servicos = [{ servicoNome: "Entrega", quantidade: 1, valorUnitario: 10, repasseValor: 5000 }];
  const produtos = [{ produtoId: "grinder", variationProductId: "coffee", quantidade: 1, valorUnitario: 40 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { servicos, produtos } });
  // The 5000 to be passed on for a service of 10 are dropped. The second line named the grinder
  // with the coffee as its variation, and it becomes what the variation says, so the goods fit the
  // price of 40.
  expect([pedido.servicos![0]!.repasseValor ?? 0, pedido.produtos![0]!.produtoId]).toEqual([0, "coffee"]);
});

/**
 * The name also becomes the id of the user and the beginning of her notices. A test that counts
 * what is told of a cashier needs a name that no other test uses, and a second call with the same
 * name would create the user again.
 */
function makeCashier(name = "camila"): Context {
  const user = { name, email: `${name}@x.example`, username: name, defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, name);
  return shop.as(name);
}

/**
 * The boss enters the debt, so that its making has nothing to do with the rights of whoever
 * settles it. Without a person it belongs to a new customer, which keeps the debts of different
 * tests apart.
 */
const makeDebt = async (person?: PedidoJson["pessoa"]): Promise<string> => {
  const { id: pessoaId, nome: pessoaNome } = person ?? { id: boss.records(PersonSchema).create({ name: "Rita" }).id };
  // Due at this moment, so neither fines nor interest have come up when it is paid at once.
  const vencimento = new Date().toISOString();
  const contas = { tipo: "rec", descricao: "Fiado", valor: 100, vencimento, pessoaId, pessoaNome };
  return (await post<{ contas: ContasJson }>(boss, "/contas", { contas })).contas.id!;
};

it("cash that the cashier takes lies in her drawer, whatever account or day her call names", async () => {
  const camila = makeCashier();
  boss.records(CaixaSchema).create({ nome: "Cofre", tipo: "TIPO_CAIXA_DINHEIRO" }, "safe");
  // The call names the safe as the place for the money, for each of the three ways to take it.
  const cash = { formaPagamentoId: "cash", caixaId: "safe" };
  const { pedido } = await post<{ pedido: PedidoJson }>(camila, "/pedidos", {
    pedido: { produtos: [{ produtoId: "coffee", quantidade: 1, valorUnitario: 40 }] },
  });
  await post(camila, `/pedidos/${pedido.id}/payments`, { payments: [{ ...cash, valorPago: 40 }] });
  await post(camila, "/contas/add-pagamento", { id: await makeDebt(), pagamento: { ...cash, valor: 100 } });
  await post(camila, "/contas/faturamento-conjunto", { ids: [await makeDebt()], ...cash });
  // The movements are looked up by who took the money, and not by account. That way one that went
  // into the safe would be found as well.
  const taken = boss.records(MovimentoCaixaSchema).list({ match: { userId: "camila" } });
  // Three payments, three movements, all in the till and with a shift. The shift is what makes
  // them part of the count at the end of her day.
  expect(taken.map(({ caixaNome, turnoId }) => [caixaNome, Boolean(turnoId)])).toEqual(
    Array.from({ length: 3 }, () => ["VENDAS", true]),
  );
  // One day back. Cash with an earlier date would belong to a day whose till has been counted, so
  // it is refused and not moved to today unasked.
  const dataHora = new Date(Date.now() - 86_400_000).toISOString();
  const pagamento = { formaPagamentoId: "cash", valor: 100, dataHora };
  expect(await outcome(post(camila, "/contas/add-pagamento", { id: await makeDebt(), pagamento }))).toMatch(
    "com a data de hoje",
  );
});

it("the cashier takes the payment of a repair, and leaves its price as it was agreed", async () => {
  const ines = makeCashier("ines");
  const servicos = [{ servicoNome: "Conserto", quantidade: 1, valorUnitario: 100 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "os", servicos } });
  const path = `/pedidos/${pedido.id}`;
  const itemId = pedido.servicos![0]!.id;
  const cheaper = { service: { valorUnitario: 60 } };
  // The price is named alone, without the rest of the line. She lacks the right to change what was
  // agreed, though she may take the payment below.
  expect(await outcome(shop.call(ines, "PUT", `${path}/servicos/${itemId}`, cheaper))).toMatch(/permissão/);
  await post(ines, `${path}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
  expect(orders(boss).get(pedido.id!).situacao).toBe("FECHADO");
});

it("nor does a Pix go to another account than its method says", async () => {
  const dalva = makeCashier("dalva");
  const pix = boss.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true });
  const { id } = await enter(dalva, { produtoId: "coffee", quantidade: 1 });
  // The method has no account of its own, and the one in the call is not accepted in its stead.
  // The money lands in the till, as the cash did.
  const payments = [{ formaPagamentoId: pix.id, caixaId: "safe", valorPago: 40 }];
  await post(dalva, `/pedidos/${id}/payments`, { payments });
  // Removed, because a later test takes the first method of this kind that it finds.
  boss.records(PaymentMethodSchema).remove(pix.id!);
  const taken = boss.records(MovimentoCaixaSchema).first({ match: { userId: "dalva" } });
  expect([taken?.caixaNome, Boolean(taken?.turnoId)]).toEqual(["VENDAS", true]);
});

it("the count of the till asks for all that the cashier has received, also if she calls it a Pix of last week", async () => {
  boss.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO" }, "bank");
  boss.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
  const camila = shop.as("camila");
  const dataHora = new Date(Date.now() - 7 * 86_400_000).toISOString();
  // Unlike cash, a Pix may have arrived on another day and in a bank, so both the date and the
  // account are accepted here.
  const pagamento = { formaPagamentoId: "pix", caixaId: "bank", valor: 100, dataHora };
  await post(camila, "/contas/add-pagamento", { id: await makeDebt(), pagamento });
  await post(camila, "/contas/faturamento-conjunto", { ids: [await makeDebt()], ...pagamento });
  const taken = boss.records(MovimentoCaixaSchema).list({ match: { userId: "camila", tipoPagamento: "PIX" } });
  // What remains is the shift: both sums are part of her count although they are dated a week ago.
  // If the date decided, she could take money today that no count asks for.
  expect(taken.map(({ caixaNome, turnoId }) => [caixaNome, Boolean(turnoId)])).toEqual([
    ["Banco", true],
    ["Banco", true],
  ]);
});

it("cash for a debt is counted, also where the books have it in a bank at once", async () => {
  const olivia = makeCashier("olivia");
  // Here the account comes from the method that the company has set up, and not from the call. So
  // it is respected, even though it is a bank.
  const { id: caixaId } = boss.records(CaixaSchema).create({ nome: "Banco da noite", tipo: "TIPO_CAIXA_BANCO" });
  const cash = { nome: "Dinheiro do dia", tipoPagamento: "DINHEIRO", caixaId, disponivelVenda: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(cash);
  await post(olivia, "/contas/add-pagamento", { id: await makeDebt(), pagamento: { formaPagamentoId, valor: 100 } });
  const [taken] = boss.records(MovimentoCaixaSchema).list({ match: { userId: "olivia", tipoPagamento: "DINHEIRO" } });
  // The movement stands in the bank, but it has a shift as well. She holds the notes in her hand
  // until the count.
  expect([taken?.caixaNome, Boolean(taken?.turnoId)]).toEqual(["Banco da noite", true]);
});

it("who only receives payments forgives no debt by a method that brings no money", async () => {
  // The method moves no cash and isn't offered in sales. A later test has the same one with
  // `disponivelVenda`, where the payment passes and is told of instead.
  const barter = { nome: "Permuta", tipoPagamento: "OUTROS", naoMovimentaCaixa: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(barter);
  const camila = shop.as("camila");
  const ways = [
    post(camila, "/contas/add-pagamento", { id: await makeDebt(), pagamento: { formaPagamentoId, valor: 100 } }),
    post(camila, "/contas/faturamento-conjunto", { ids: [await makeDebt()], formaPagamentoId }),
  ];
  // A debt settled in this way would be gone without any money having come in. Alone or together
  // with others, it gets the same refusal.
  for (const way of ways) expect(await outcome(way)).toMatch("não traz dinheiro");
});

it("goods that nobody has bought bring neither money nor a letter without a release", async () => {
  const { id, name: nome } = boss.records(PersonSchema).create({ name: "Colega" });
  const produtos = [{ produtoId: "grinder", quantidade: 20, valorUnitario: 689 }];
  // The return names no sale, so nothing proves that the 20 grinders, worth 13 780, were ever
  // sold.
  const returned = { devolucao: { pessoa: { id, nome }, produtos } };
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>(shop.as("camila"), "/devolucao", returned);
  // Entering the return is allowed. The release is asked for when it is finished, since that is
  // when money or a letter goes out.
  const finish = (way: object) => outcome(post(shop.as("camila"), `/devolucao/${devolucao.id}/finaliza`, way));
  expect([await finish({ devolverDinheiro: true }), await finish({ gerarCartaCredito: true })]).toEqual([
    expect.stringMatching("APPROVAL_REQUIRED"),
    expect.stringMatching("APPROVAL_REQUIRED"),
  ]);
});

it("a letter goes to whoever has bought, and to others after a release", async () => {
  const [buyer, friend] = ["Rita", "Amigo"].map((name) => {
    const { id } = boss.records(PersonSchema).create({ name });
    return { id, nome: name };
  });
  const camila = shop.as("camila");
  // Sells to `pessoa`, changes the customer to `renamed` if there is one, takes the goods back in
  // the name of `holder` and asks for a letter. The boss sells and receives, while the cashier
  // does the rest.
  const letter = async (pessoa: object | undefined, holder: object | undefined, renamed?: object) => {
    const sold = { pessoa, produtos: [{ id: "1", produtoId: "coffee", quantidade: 1, valorUnitario: 40 }] };
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "ped", ...sold } });
    await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
    const change = { pedido: { pessoa: renamed }, updateMask: { paths: ["pessoa"] } };
    if (renamed) await post(camila, `/pedidos/${pedido.id}`, change, "PUT");
    const { devolucao } = await post<{ devolucao: DevolucaoJson }>(camila, "/devolucao", {
      devolucao: { vendaId: pedido.id, pessoa: holder, produtos: sold.produtos },
    });
    return outcome(post(camila, `/devolucao/${devolucao.id}/finaliza`, { gerarCartaCredito: true }));
  };
  expect(await letter(buyer, buyer)).toBe("done");
  // The refusal names the buyer, so that the cashier sees to whom a letter may go.
  expect(await letter(buyer, friend)).toMatch("quem comprou foi");
  // A name that the sale got after it was closed proves nothing; one that it had stays.
  const config = boss.records(ConfigSchema).get("loja");
  const vendas = { ...config.vendas, estornoPagamentoExigeLiberacao: true };
  // Switched on for the next case alone, and off again before the last one.
  boss.records(ConfigSchema).update("loja", { ...config, vendas });
  // The sale had no name when it was closed, and got one afterwards. The letter is issued, but
  // with restrictions, as the next line shows.
  expect(await letter(undefined, friend, friend)).toBe("done");
  // One letter is marked as good for an exchange only: that of the nameless sale. The one for the
  // true buyer isn't.
  expect(boss.records(CartaCreditoSchema).list({ match: { soTroca: true } })).toHaveLength(1);
  boss.records(ConfigSchema).update("loja", config);
  // Here the sale did have a name. The change itself is refused, so `letter` throws before it gets
  // to the return, and this is why the whole call is wrapped.
  expect(await outcome(letter(buyer, friend, friend))).toMatch("Trocar o cliente por Amigo precisa de liberação");
});

it("whoever has just received for a sale corrects its customer, unless its price was his, or the goods are yet to be fetched", async () => {
  const camila = shop.as("camila");
  const [wrong, right, friend] = ["Rita", "Nina", "Amiga"].map(
    (name) => boss.records(PersonSchema).create({ name }).id,
  );
  // Coffee costs 30 instead of 40 for this customer. A sale at that price can't simply go to
  // somebody else who would have paid more.
  const table = boss.records(TabelaPrecoSchema).create({
    ...{ nome: "Amigas", aplicacao: "APLICACAO_AUTOMATICA", clientes: [{ clienteId: friend }] },
    itens: [{ produtoId: "coffee", preco: 30 }],
  });
  // The cashier enters the sale and changes its customer in each case. What varies is who receives
  // the money, whose name it bears first and what else the order says.
  const rename = async (receiver: Context, id?: string, more?: PedidoJson) => {
    const sale = { tipo: "ped", pessoa: { id }, produtos: [{ produtoId: "coffee", quantidade: 1 }], ...more };
    const { pedido } = await post<{ pedido: PedidoJson }>(camila, "/pedidos", { pedido: sale });
    const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
    await post(receiver, `/pedidos/${pedido.id}/payments`, { payments });
    const change = { pedido: { pessoa: { id: right } }, updateMask: { paths: ["pessoa"] } };
    return outcome(post(camila, `/pedidos/${pedido.id}`, change, "PUT"));
  };
  // She has received the money herself a moment ago, so this is her own slip to correct.
  expect(await rename(camila, wrong)).toBe("done");
  // The goods left with the customer when he paid. The delivery being done is what makes the
  // correction harmless for the stock.
  expect(orders(boss).first({ match: { "pessoa.id": right } })).toHaveProperty("dataHoraEntrega");
  const fetched = { delivery: { deliveryMethod: "DELIVERY_METHOD_PICKUP" } };
  // In turn: the boss received the money, the price belonged to the first customer, and the goods
  // still wait at the counter, where the name decides who gets them.
  const refused = [await rename(boss, wrong), await rename(camila, friend), await rename(camila, wrong, fetched)];
  for (const answer of refused) expect(answer).toMatch("precisa de liberação");
  // Where trucks are loaded, they wait for none that were sold at the till.
  const shipment = boss.records(ShipmentSchema).create({ number: 99 });
  // With a shipment in the store, a sale may still be waiting for its truck. One that comes from
  // the till's app was handed over on the spot, and so it stays free to correct.
  expect(await rename(camila, wrong, { deviceInfo: { appType: "APP_TYPE_PDV" } })).toBe("done");
  // The same sale without that sign might still have to be brought to somebody, and needs a
  // release.
  expect(await rename(camila, wrong)).toMatch("precisa de liberação");
  // The shipment changes how later sales are understood, and the table what coffee costs for this
  // customer, so both are removed.
  boss.records(ShipmentSchema).remove(shipment.id!);
  boss.records(TabelaPrecoSchema).remove(table.id!);
});

it("whoever has paid a part hears that it is for somebody or something else by now, though it was written in a moment", async () => {
  const camila = shop.as("camila");
  const [marta, friend] = ["Marta", "Fabiana"].map((name) => {
    const contacts = [{ id: "1", email: `${name.toLowerCase()}@x.example` }];
    return { id: boss.records(PersonSchema).create({ name, contacts }).id, nome: name };
  });
  // An hour ago, which is long enough that the order doesn't count as just typed.
  const ordered = new Date(Date.now() - 3_600_000).toISOString();
  boss.records(ProdutoSchema).create({ nome: "Queijo", un: "KG", valorUnitario: 60, situacao: "ATIVO" }, "cheese");
  // Makes an order of two grinders and two kilos of cheese, 1378 + 120 = 1498, of which 400 are
  // paid. Returns its id and a way to change its customer.
  const payPart = async () => {
    const produtos = ["grinder", "cheese"].map((produtoId) => ({ id: produtoId, produtoId, quantidade: 2 }));
    const sale = { tipo: "ped", pessoa: marta, produtos };
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: sale });
    const { id = "", alteracoes } = orders(boss).get(pedido.id!);
    // The history is dated back, since a test can't wait. Otherwise the changes below could pass
    // for the correction of a slip.
    const earlier = alteracoes!.map((one) => ({ ...one, createdAt: ordered }));
    orders(boss).update(id, { ...orders(boss).get(id), alteracoes: earlier });
    const name = (pessoa: object | undefined) =>
      post(camila, `/pedidos/${id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } }, "PUT");
    // To the friend and back before any money is paid. Nobody should hear of this, and the list at
    // the end has no message for it.
    for (const one of [friend, marta]) await name(one);
    await post(camila, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 400 }] });
    return { id, name };
  };
  // After the payment the same change takes her 400 along, so she gets the first message.
  await (await payPart()).name(friend);
  const { id } = await payPart();
  // What is weighed comes to a little less, but not again and again.
  const [one, weighed] = orders(boss).get(id).produtos!;
  // One of two grinders goes, and the cheese shrinks twice. From 2 to 1.82 is what a scale may
  // give; at 1.65 it has become too much.
  for (const product of [
    { ...one, quantidade: 1 },
    { ...weighed, quantidade: 1.82 },
    { ...weighed, quantidade: 1.65 },
  ])
    await post(camila, `/pedidos/${id}/produtos/${product.id}`, { product }, "PUT");
  // The newest message comes first. The cheese is told once, with 0.35 kilos: reckoned from the 2
  // that she ordered, and not from the 1.82 of the step before, which would make 0.17.
  expect(mailsTo(shop.store, "marta@x.example").map(({ text }) => text)).toEqual([
    expect.stringMatching("não tem mais: 0,35 × Queijo"),
    expect.stringMatching("não tem mais: 1 × Moedor"),
    expect.stringMatching("em nome de outra pessoa"),
  ]);
});

it("goods of a sale without a name are exchanged for the same ones without a release, and for nothing else", async () => {
  const camila = shop.as("camila");
  const config = boss.records(ConfigSchema).get("loja");
  // With this setting, taking money back needs a release, which is what makes the exceptions below
  // visible.
  const vendas = { ...config.vendas, estornoPagamentoExigeLiberacao: true };
  boss.records(ConfigSchema).update("loja", { ...config, vendas });
  const { id, name: nome } = boss.records(PersonSchema).create({ name: "Nora Reis" });
  const friend = { id, nome };
  const sell = async (produtoId: string, pessoa?: object) => {
    const sold = { tipo: "ped", pessoa, produtos: [{ id: "1", produtoId, quantidade: 1 }] };
    return (await post<{ pedido: PedidoJson }>(camila, "/pedidos", { pedido: sold })).pedido;
  };
  const pay = (pedidoId = "", payment: object = {}) =>
    outcome(post(camila, `/pedidos/${pedidoId}/payments`, { payments: [payment] }));
  // Returns the goods in the name of the friend, who wasn't named in the sale, and hands back the
  // id of the letter that comes of it.
  const takeBack = async (pedidoId = "") => {
    const itens = [{ vendaItemId: "1", quantidade: 1 }];
    const { devolucao } = await post<{ devolucao: DevolucaoJson }>(camila, "/devolucao/gera-from-pedido", {
      pedidoId,
      itens,
    });
    const change = { devolucao: { pessoa: friend }, updateMask: { paths: ["pessoa"] } };
    await post(camila, `/devolucao/${devolucao.id}`, change, "PUT");
    const body = { gerarCartaCredito: true };
    const done = await post<{ devolucao: DevolucaoJson }>(camila, `/devolucao/${devolucao.id}/finaliza`, body);
    return done.devolucao.cartaCreditoId;
  };
  const byLetter = (cartaCreditoId: string | undefined, valorPago: number) => ({
    formaPagamentoId: "letter",
    cartaCreditoId,
    valorPago,
  });
  const first = await sell("coffee");
  await pay(first.id, { formaPagamentoId: "cash", valorPago: first.valorTotal });
  // Kept from the order, so the test doesn't depend on what coffee costs after the tests before.
  const price = first.valorTotal!;
  const letter = await takeBack(first.id);
  // One order for something else and one for the same product, both for the friend.
  const [grinder, coffee] = [await sell("grinder", friend), await sell("coffee", friend)];
  // Whoever releases a little of it reads that all of it becomes free.
  expect(await pay(grinder.id, byLetter(letter, 1))).toMatch(`vale para os ${formataDinheiro(price)} da carta`);
  // The grinder is refused first, which leaves the letter whole, and the coffee then takes it in
  // full. In the other order the grinder would fail for want of a balance.
  expect([await pay(grinder.id, byLetter(letter, price)), await pay(coffee.id, byLetter(letter, price))]).toEqual([
    expect.stringMatching("de outra coisa precisa de liberação"),
    "done",
  ]);
  // Each size may be a product of its own.
  const [medium, large] = ["M", "G"].map((size) =>
    boss.records(ProdutoSchema).create({ nome: `Vestido ${size}`, un: "UN", valorUnitario: 189.9, situacao: "ATIVO" }),
  );
  const dress = await sell(medium!.id!);
  await pay(dress.id, { formaPagamentoId: "cash", valorPago: 189.9 });
  const other = await sell(large!.id!, friend);
  expect(await pay(other.id, byLetter(await takeBack(dress.id), 189.9))).toBe("done");
  // The next letter is no better than the first one.
  const next = await takeBack(coffee.id);
  // The coffee was itself paid with the first letter. Returning it gives a new letter that has the
  // same limits, so a second round doesn't turn it into money for other goods.
  expect(await pay(grinder.id, byLetter(next, price))).toMatch("precisa de liberação");
  boss.records(ConfigSchema).update("loja", config);
});

it("the cashier takes back no payment that she has received, where refunds ask for a release", async () => {
  const camila = shop.as("camila");
  const id = await makeDebt();
  const pagamento = { id: "paid", valor: 100, formaPagamentoId: "cash" };
  // Received before the setting is switched on below; what counts is the rule in force when the
  // payment is taken back.
  await post(camila, "/contas/add-pagamento", { id, pagamento });
  // Deleting a payment and marking it as cancelled both undo it, so both have to ask.
  const ways = [
    ["/contas/delete-pagamento", { id, pagamentoId: "paid" }],
    [
      "/contas/update-pagamento",
      { id, pagamentoId: "paid", pagamento: { situacao: "CANCELADO", motivoCancelamento: "Engano" } },
    ],
  ] as const;
  const config = boss.records(ConfigSchema).get("loja");
  const vendas = { ...config.vendas, estornoPagamentoExigeLiberacao: true };
  boss.records(ConfigSchema).update("loja", { ...config, vendas });
  for (const [path, body] of ways) expect(await outcome(post(camila, path, body))).toMatch("APPROVAL_REQUIRED");
  const type = "financeiro.contas_receber.estorno";
  // The scope names the payment as well as its sum, so the release is for this one and not for
  // another payment of the same debt.
  const { approval } = await post<{ approval: ApprovalJson }>(camila, "/approvals", {
    approval: { type, recordId: id, scope: { valor: 100, parte: "paid" } },
  });
  await post(boss, `/approvals/${approval.id}/decide`, { approved: true });
  // Spreads path and body of the first way into the call. The second one isn't tried again, as the
  // payment is gone.
  expect(await outcome(post(camila, ...ways[0]))).toBe("done");
  boss.records(ConfigSchema).update("loja", config);
});

it("a mailbox that a seller has typed for a customer speaks for her towards nobody unheard", async () => {
  const [his, hers] = ["bruno3@x.example", "31988887777"];
  // The salesman types both for her: a mailbox of his own and her true phone.
  const { person } = await post<{ person: PersonJson }>(salesman, "/pessoas", {
    person: { name: "Lina Prado", contacts: [{ id: "1", email: his, phone: hers }] },
  });
  const people = (context: Context) => context.records(PersonSchema);
  const said = (to: string) => mailsTo(shop.store, to).map(({ subject }) => subject);
  // 4000 used and 0 left, both in hundredths.
  tellCreditUsed(shop.as("camila"), person.id!, "do seu cashback", 4000, 0);
  // The mailbox alone would let him keep this news to himself. As he has typed it, the phone hears
  // as well.
  expect([said(his), said(hers)]).toEqual([["Seu crédito em Loja foi usado"], ["Seu crédito em Loja foi usado"]]);
  // Nor is he anybody else by way of the portal that it has opened.
  const customer = { id: "lina", name: "Lina Prado", personId: person.id };
  // A context with a customer in place of a user, as if she had signed in to the portal.
  const portal = new Context(shop.store, { customer, orgId: "loja" });
  people(portal).update(person.id!, { ...person, contacts: [{ id: "1", email: "bruno4@x.example", phone: hers }] });
  const now = people(boss).get(person.id!);
  // What is changed through the portal counts as proven, since it seems to come from her.
  expect(provenAddress(boss, now, "email")).toBe("bruno4@x.example");
  // But the portal was opened with a mailbox that he had typed, so the new one is still traced
  // back to him. The proof says that the address works, the author says whose word it is.
  expect(authorOf(boss, now, "email", "bruno4@x.example")).toBe("bruno");
});

/** The words of the day about a colleague. */
const toldOf = (name: string) =>
  boss
    .records(NotificationSchema)
    .list({ match: { userId: "loja.admin" } })
    .filter(({ title }) => title?.startsWith(`${name}:`));

it("whoever releases refunds reads once a day what a cashier has taken back and off the bills of tables", async () => {
  // Uses a name of her own, as the sums below add up over the day and would take in what another
  // test has done.
  const rosa = makeCashier("rosa");
  const produtos = [
    { id: "1", produtoId: "coffee", quantidade: 3, valorUnitario: 40 },
    { id: "2", produtoId: "grinder", quantidade: 1, valorUnitario: 689 },
  ];
  // An order of three coffees and a grinder, 120 + 689 = 809, entered by the cashier herself.
  const begin = async (sold: object) =>
    (await post<{ pedido: PedidoJson }>(rosa, "/pedidos", { pedido: { tipo: "ped", produtos, ...sold } })).pedido;
  const told = () => toldOf("rosa").map(({ title }) => title);
  // The pattern allows whatever kind of space stands between the sign and the sum.
  const sum = (amount: string) => [expect.stringMatching(`R\\$\\s${amount} em devoluções, descontos e retiradas hoje`)];

  const { id: table } = await begin({ consumptionControl: { type: "table", number: 3 } });
  const remove = (line: string) => post(rosa, `/pedidos/${table}/produtos/${line}`, {}, "DELETE");
  await remove("2");
  // The guests haven't asked for their bill yet, so the grinder that goes is the usual correction
  // of an order.
  expect(told()).toEqual([]);
  // The bill is asked for and the request taken back. That it had been asked for once is enough;
  // otherwise two taps would hide what follows.
  for (const requested of [true, false]) await post(rosa, "/mesas/closing", { orderId: table, requested });
  await post(rosa, `/pedidos/${table}/produtos/1`, { product: { ...produtos[0], quantidade: 1 } }, "PUT");
  // Two of the three coffees leave the bill: 2 × 40 = 80.
  expect(told()).toEqual(sum("80,00"));
  // A surcharge of 4 comes and goes. Taking it off lowers the bill as well, so 4 are added to the
  // 80.
  for (const acrescimoValor of [4, 0])
    await post(
      rosa,
      `/pedidos/${table}`,
      { pedido: { acrescimoValor }, updateMask: { paths: ["acrescimoValor"] } },
      "PUT",
    );
  expect(told()).toEqual(sum("84,00"));

  const { id: personId, name: nome } = boss.records(PersonSchema).create({ name: "Amiga" });
  const pessoa = { id: personId, nome };
  const { id: vendaId } = await begin({ pessoa });
  await post(rosa, `/pedidos/${vendaId}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 809 }] });
  const returned = { vendaId, pessoa, produtos: [{ vendaItemId: "2", quantidade: 1 }] };
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>(rosa, "/devolucao", { devolucao: returned });
  // Finished twice, as by a second tap on the button. The return must count once.
  for (let twice = 0; twice < 2; twice++)
    await post(rosa, `/devolucao/${devolucao.id}/finaliza`, { gerarCartaCredito: true });
  // 84 so far and the grinder for 689 make 773. Had the second call counted, it would be 1462.
  expect(told()).toEqual(sum("773,00"));
});

it("the same word tells of cash that left the company, and of discounts by whoever took the money, once they are many", async () => {
  const nina = makeCashier("nina");
  // Who enters the order and who takes the money may differ; without a third argument it is nina
  // who receives.
  const sell = async (who: Context, order: object, by = nina) => {
    const produtos = [{ id: "1", produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(who, "/pedidos", { pedido: { produtos, ...order } });
    const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
    await post(by, `/pedidos/${pedido.id}/payments`, { payments });
  };
  // Yields the sum and whether the notice counts as read. A read one stands in the list without
  // calling anybody.
  const told = () => toldOf("nina").map(({ title, read }) => [title?.match(/R\$\s(\S+)/)?.[1], read]);
  // Whoever has typed a discount is named, and not the colleague at the till.
  await sell(makeCashier("typist"), { descontoValor: 30 });
  expect(told()).toEqual([]);
  // The discount is in the notice of whoever typed it, though nina took the money and the line
  // before shows that nothing is told of her.
  expect(toldOf("typist")).toMatchObject([{ title: expect.stringMatching("30,00") }]);
  await sell(nina, { descontoValor: 30 });
  // A single discount is written down, but as read already, so small ones don't disturb the boss.
  expect(told()).toEqual([["30,00", true]]);
  await sell(nina, { descontoValor: 30 });
  expect(told()).toEqual([["60,00", true]]);
  boss
    .records(ProdutoSchema)
    .update("grinder", { ...boss.records(ProdutoSchema).get("grinder"), precoVendaAtacado: 639 });
  // The wholesale price is 50 below the 689. Choosing the table is a discount in other words, and
  // is added as one.
  await sell(nina, { tabelaPreco: "atacado" });
  // Whoever's name stands in the sale.
  const { id } = boss.records(PersonSchema).create({ name: "Bernardo" });
  await sell(nina, { tabelaPreco: "atacado", pessoa: { id, nome: "Bernardo" } });
  // 60 from the two typed discounts and twice 50 from the table make 160. A customer's name in the
  // sale changes nothing about that.
  expect(told()).toEqual([["160,00", true]]);
  await post(nina, "/fechamento-caixa/sangria", { valor: 900, motivo: "Retirada" });
  // The 900 that were taken from the till bring it to 1060, and now the notice is unread: it has
  // grown enough to call somebody.
  expect(told()).toEqual([["1.060,00", false]]);
});

it("and of what customers have received, or owed, and do not pay", async () => {
  const dora = makeCashier("dora");
  const told = () => toldOf("dora").map(({ title }) => title?.match(/R\$\s(\S+)/)?.[1]);
  const produtos = ["grinder", "coffee"].map((produtoId) => ({ id: produtoId, produtoId, quantidade: 1 }));
  const { pedido } = await post<{ pedido: PedidoJson }>(dora, "/pedidos", { pedido: { produtos } });
  const remove = (line: string) => post(dora, `/pedidos/${pedido.id}/produtos/${line}`, {}, "DELETE");
  await remove("coffee");
  // The order is hers and still open, and nothing has been handed over, so an item may go unheard.
  expect(told()).toEqual([]);
  // Also if the delivery is taken back first.
  for (const dataHoraEntrega of [new Date().toISOString(), null])
    await post(
      dora,
      `/pedidos/${pedido.id}`,
      { pedido: { dataHoraEntrega }, updateMask: { paths: ["dataHoraEntrega"] } },
      "PUT",
    );
  await remove("grinder");
  // The grinder was with the customer by then, so its 689 left without being paid. The coffee,
  // which went before, isn't counted.
  expect(told()).toEqual(["689,00"]);

  // Sixty days late with a fine of 10 percent, so 100 are owed beyond the 1000.
  const due = new Date(Date.now() - 60 * 86_400_000).toISOString();
  const contas = { tipo: "rec", descricao: "Fiado", valor: 1000, vencimento: due, multaPercentual: 10 };
  const { contas: debt } = await post<{ contas: ContasJson }>(boss, "/contas", { contas });
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).first({ match: { tipoPagamento: "PIX" } })!;
  // Dated on the due day, the payment makes the debt look as if it had been settled in time, and
  // the fine disappears.
  const pagamento = { formaPagamentoId, valor: 1000, dataHora: due };
  await post(dora, "/contas/add-pagamento", { id: debt.id, pagamento });
  // The 100 that weren't asked for are added to the 689.
  expect(told()).toEqual(["789,00"]);
});

describe("a sale that ends for less than others have seen stands in the word of the day", () => {
  const grinder = { id: "grinder", produtoId: "grinder", quantidade: 1 };
  const coffee = { id: "coffee", produtoId: "coffee", quantidade: 1 };
  // A kit at its register price with the given parts instead of its own.
  const kitOf = (...composicao: ItemComposicaoJson[]): PedidoJson => ({
    produtos: [{ produtoId: "kit", quantidade: 1, composicao }],
  });
  const rest = { formaPagamentoId: "cash" };
  interface Case {
    name: string;
    /**
     * A function and not the context itself, because this list is built before `beforeAll` has
     * run, when `salesman` is still undefined. Without it the cashier enters the order herself.
     */
    by?: () => Context;
    order: PedidoJson;
    /**
     * What happens between the order and its payment. `sale` calls a path below the order as the
     * cashier; other paths need the context and the id.
     */
    steps: (
      sale: (path: string, body?: object, verb?: string) => Promise<unknown>,
      cashier: Context,
      id: string,
    ) => Promise<unknown>;
    /**
     * The sums expected in her notice; an empty list means that there is none.
     */
    told: string[];
    payment?: object;
  }
  const cases: Case[] = [
    {
      name: "an item leaves a colleague's order",
      by: () => salesman,
      order: { produtos: [grinder, coffee] },
      // Somebody else has entered the order, so it isn't hers to correct. The 689 of the grinder
      // are told.
      steps: (sale) => sale("/produtos/grinder", {}, "DELETE"),
      told: ["689,00"],
    },
    {
      name: "a colleague's order is cancelled",
      by: () => salesman,
      order: { produtos: [grinder] },
      // Cancelling takes everything off at once. The order isn't paid afterwards, so the notice
      // has to come from this step.
      steps: (sale) => sale("/cancel", { reason: "Desistiu da compra" }),
      told: ["689,00"],
    },
    {
      name: "her own typing error",
      order: { produtos: [grinder, coffee] },
      // The same step as in the first case, but in an order that she has just typed herself.
      steps: (sale) => sale("/produtos/grinder", {}, "DELETE"),
      told: [],
    },
    {
      name: "dear parts leave with a cheap kit",
      order: kitOf({ produtoId: "bench", quantidade: 1 }),
      // The bench has no selling price, so its cost of 300 stands for it. The kit brings in 75,
      // and 300 - 75 = 225 are missing.
      steps: async () => undefined,
      told: ["225,00"],
    },
    {
      name: "a hundredth of a service, and of a bucket",
      order: {
        produtos: [{ produtoId: "bucket", quantidade: 0.01 }],
        servicos: [{ servicoId: "lesson", quantidade: 0.01, un: "H" }],
      },
      // Both are sold whole, at 100 each. Two hundredths cost 2 together, while 200 may have left.
      steps: async () => undefined,
      told: ["198,00"],
    },
    {
      name: "the wholesale price stays on a line that names its table no longer",
      order: { produtos: [{ ...grinder, tabelaPreco: "atacado" }] },
      // The line was entered at 639 by the wholesale table. It keeps that price while the table's
      // name is removed, so the price has to be compared and not the name: 689 - 639 = 50.
      steps: (sale) =>
        sale("/produtos/grinder", { product: { ...grinder, valorUnitario: 639, tabelaPreco: "" } }, "PUT"),
      told: ["50,00"],
    },
    {
      name: "dear goods stand among the parts of a kit by their name alone",
      order: kitOf({ produtoId: "coffee", quantidade: 2 }, { nome: "Moedor", quantidade: 1 }),
      // The second part has a name and no id. It is found by its name in the register, with 689,
      // of which the kit's price covers 75.
      steps: async () => undefined,
      told: ["614,00"],
    },
    {
      name: "half a bucket",
      order: { produtos: [{ produtoId: "bucket", quantidade: 0.5 }] },
      // A bucket can't be halved at the counter: a whole one is 100, and 50 are paid.
      steps: async () => undefined,
      told: ["50,00"],
    },
    {
      name: "a hundredth of a kit brings a whole part",
      order: {
        produtos: [{ produtoId: "kit", quantidade: 0.01, composicao: [{ produtoId: "bench", quantidade: 1 }] }],
      },
      // A hundredth of the kit costs 0.75, but the list of parts still says one bench. 300 - 0.75
      // = 299.25.
      steps: async () => undefined,
      told: ["299,25"],
    },
    {
      name: "a kit brings a hundredth of a part",
      order: kitOf({ produtoId: "bench", quantidade: 0.01 }),
      // The other way round: a whole kit with a hundredth of a bench. That share is worth 3, and a
      // whole bench 300, which leaves 297.
      steps: async () => undefined,
      told: ["297,00"],
    },
    {
      name: "a kit takes a fifteenth of a part, as the form reckons it",
      order: {
        produtos: [{ produtoId: "cup", quantidade: 1, composicao: [{ produtoId: "coffee", quantidade: 1 / 15 }] }],
      },
      // The recipe makes 15 cups from one coffee, so a fifteenth is the right share and no odd
      // fraction. It must not be taken for a whole coffee.
      steps: async () => undefined,
      told: [],
    },
    {
      name: "a part without a price comes on top of a kit",
      order: kitOf({ produtoId: "coffee", quantidade: 2 }, { produtoId: "bench", quantidade: 1 }),
      // The two coffees are what the kit holds anyway, and its price pays for them. The bench
      // comes on top without a price of its own, so its full 300 are told, and not 225 as when it
      // replaced them.
      steps: async () => undefined,
      told: ["300,00"],
    },
    {
      name: "an item comes and goes that a colleague had taken off",
      by: () => salesman,
      order: { produtos: [grinder, coffee] },
      // The boss has taken the grinder off, she puts one on again and removes it. By then the line
      // is her own, but the order isn't, and the goods may have left in between.
      steps: async (sale, _cashier, id) => {
        await post(boss, `/pedidos/${id}/produtos/grinder`, {}, "DELETE");
        await sale("/produtos", { product: { ...grinder, id: "again" } });
        await sale("/produtos/again", {}, "DELETE");
      },
      told: ["689,00"],
    },
    {
      name: "a dish for the counter was cooked",
      order: { produtos: [{ ...coffee, quantidade: 2 }] },
      // The coffee has a printer in the kitchen, so this step sends a ticket. What was cooked has
      // a cost even if the order is cancelled: 2 × 40 = 80.
      steps: async (sale) => {
        await sale("/producao");
        await sale("/cancel", { reason: "Cliente desistiu" });
      },
      told: ["80,00"],
    },
    {
      name: "its ticket is said to have come out on no paper",
      order: { produtos: [{ ...coffee, id: "unprinted", quantidade: 2 }] },
      // The cashier reports herself that nothing was printed. Her word doesn't undo the sending,
      // so the result is the same as in the case before.
      steps: async (sale) => {
        await sale("/producao");
        await sale("/producao/confirma", { itens: [{ itemId: "unprinted", impresso: false }] });
        await sale("/cancel", { reason: "Cliente desistiu" });
      },
      told: ["80,00"],
    },
    {
      name: "so it is after the guests have asked for their bill, and the dishes are ordered once more",
      order: { produtos: [{ ...coffee, id: "twice" }], consumptionControl: { type: "table", number: 14 } },
      // After the bill was asked for, the same dish is sent once more. The order itself stays as
      // it was and is paid, but a second coffee for 40 was made.
      steps: async (sale, cashier, orderId) => {
        await sale("/producao");
        await sale("/producao/confirma", { itens: [{ itemId: "twice", impresso: false }] });
        await post(cashier, "/mesas/closing", { orderId, requested: true });
        await sale("/producao");
      },
      told: ["40,00"],
    },
    {
      name: "the bill of one table goes to another after the guests have asked for it",
      order: { produtos: [grinder], consumptionControl: { type: "table", number: 11 } },
      // The bill is paid in full later on. What is told is the move: guests at the other table
      // could be charged for what these have had.
      steps: async (_sale, cashier, orderId) => {
        for (const requested of [true, false]) await post(cashier, "/mesas/closing", { orderId, requested });
        await post(cashier, "/mesas/transfer", { orderId, toNumber: 12 });
      },
      told: ["689,00"],
    },
    {
      name: "the kitchen gets the tickets of such a bill again",
      order: { produtos: [coffee], consumptionControl: { type: "table", number: 13 } },
      // Printed again twice, once before and once after the bill was asked for. Only the later
      // ticket is told, hence 40 and not 80.
      steps: async (sale, cashier, orderId) => {
        await sale("/producao", { reimprimir: true });
        await post(cashier, "/mesas/closing", { orderId, requested: true });
        await sale("/producao", { reimprimir: true });
      },
      told: ["40,00"],
    },
    {
      name: "a discount beside one that was released",
      order: { produtos: [{ ...coffee, descontoValor: 6 }] },
      // The 6 on the coffee get a release by the boss. The 60 on the grinder come afterwards, and
      // the release must not cover them as well, nor may the 6 be counted.
      steps: async (sale, cashier, recordId) => {
        const type = "vendas.pedido.desconto_pedido";
        const { approval } = await post<{ approval: ApprovalJson }>(cashier, "/approvals", {
          approval: { type, recordId },
        });
        await post(boss, `/approvals/${approval.id}/decide`, { approved: true });
        await sale("/produtos", { product: { ...grinder, descontoValor: 60 } });
      },
      told: ["60,00"],
    },
    {
      name: "a discount after the sale was paid once, whose cash went back",
      order: { produtos: [coffee] },
      // Two things add up: the 40 in cash that went back, and the discount of 60 that was given
      // once the sale was open again.
      steps: async (sale) => {
        await sale("/payments", { payments: [{ ...rest, id: "first", valorPago: 40 }] });
        await sale("/payments/first/cancel", { reason: "Engano" });
        await sale("/produtos", { product: { ...grinder, descontoValor: 60 } });
      },
      told: ["100,00"],
    },
    {
      name: "a colleague's order becomes a table's bill for a minute",
      by: () => salesman,
      order: { produtos: [grinder, coffee] },
      // As a table's bill whose guests haven't asked to pay, the order would be free to change. It
      // began as a colleague's order, and that still counts.
      steps: async (sale) => {
        const consumptionControl = { type: "table", number: 8 };
        const body = { pedido: { consumptionControl }, updateMask: { paths: ["consumptionControl"] } };
        await sale("", body, "PUT");
        await sale("/produtos/grinder", {}, "DELETE");
      },
      told: ["689,00"],
    },
    {
      name: "a served item becomes a cheaper one",
      order: { produtos: [grinder], consumptionControl: { type: "table", number: 7 } },
      // The line keeps its id and becomes another product, so nothing is deleted. The bill falls
      // from 689 to 40, by 649.
      steps: async (sale, cashier, orderId) => {
        await post(cashier, "/mesas/closing", { orderId, requested: true });
        await sale("/produtos/grinder", { product: { ...coffee, id: "grinder" } }, "PUT");
      },
      told: ["649,00"],
    },
    {
      name: "a price table by hand, paid by Pix",
      order: { tabelaPreco: "atacado", produtos: [grinder] },
      payment: { formaPagamentoId: "pix" },
      // The kind of payment makes no difference: the wholesale price is 50 lower, by Pix as in
      // cash.
      steps: async () => undefined,
      told: ["50,00"],
    },
    {
      name: "a rule for a price table that she has chosen",
      order: { tabelaPreco: "atacado", produtos: [coffee] },
      // The coffee has no wholesale price, so the table alone changes nothing. It is the rule
      // bound to the table that halves the price.
      steps: async (sale) => {
        const terms = { tabelasPreco: ["atacado"], descontoPercentual: 50, todosOsItens: true };
        const rule = boss
          .records(DescontoSchema)
          .create({ ...terms, nome: "Atacado", situacao: "SITUACAO_DESCONTO_ATIVO" });
        // Adding the second coffee while the rule is in force gives both of them the half price: 2
        // × 20 = 40.
        await sale("/produtos", { product: { ...coffee, id: "second" } });
        // What was ordered by then keeps it.
        boss.records(DescontoSchema).remove(rule.id!);
      },
      told: ["40,00"],
    },
    {
      name: "a colleague's sale is paid later at the price for cash",
      by: () => salesman,
      order: { produtos: [grinder] },
      // The method belongs to the price for later payment, 800, and the order was entered at 689.
      // The 111 between them are told of the cashier who takes the payment.
      steps: async () => undefined,
      payment: { formaPagamentoId: "later" },
      told: ["111,00"],
    },
    {
      name: "a sale is paid later at the price for it",
      order: { produtos: [grinder], tabelaPreco: "aprazo" },
      // The same method, but the order has the price that goes with it, so nothing is missing.
      steps: async () => undefined,
      payment: { formaPagamentoId: "later" },
      told: [],
    },
  ];
  it.each(cases)("$name", async ({ name, by, order, steps, told, payment = rest }) => {
    const prices = { precoVendaAtacado: 639, precoVendaAprazo: 800 };
    // The rest of the product is spread first, since a bare pair of prices would drop the name and
    // the usual price.
    boss.records(ProdutoSchema).update("grinder", { ...boss.records(ProdutoSchema).get("grinder"), ...prices });
    // The cases share the store, and so the goods below are created by whichever comes first. A
    // second one with the same id isn't wanted.
    if (!boss.records(ProdutoSchema).find("bucket")) {
      boss.records(ProdutoSchema).create({ nome: "Tinta", un: "BD", valorUnitario: 100, situacao: "ATIVO" }, "bucket");
      boss.records(ServicoSchema).create({ nome: "Aula", valorUnitario: 100, situacao: "ATIVO" }, "lesson");
    }
    // Has a cost and no selling price, which several of the cases rest on.
    if (!boss.records(ProdutoSchema).find("bench"))
      boss.records(ProdutoSchema).create({ nome: "Bancada", un: "UN", precoCusto: 300, situacao: "ATIVO" }, "bench");
    if (!boss.records(ProdutoSchema).find("cup")) {
      // One coffee makes 15 cups; without `rendimento` the fifteenth in the case above would look
      // like a trick.
      const recipe = { composto: true, rendimento: 15, composicao: [{ itemId: "coffee", quantidade: 1 }] };
      boss.records(ProdutoSchema).create({ nome: "Xícara", valorUnitario: 4, situacao: "ATIVO", ...recipe }, "cup");
    }
    if (!boss.records(ImpressoraSchema).find("kitchen")) {
      boss.records(ImpressoraSchema).create({ nome: "Cozinha", ativo: true, porta: 9100 }, "kitchen");
      const known = boss.records(ProdutoSchema).get("coffee");
      // Ties the coffee to the printer, so that it counts as something that the kitchen makes. It
      // stays so for the tests after these.
      boss.records(ProdutoSchema).update("coffee", { ...known, impressoraId: "kitchen" });
    }
    const methods = boss.records(PaymentMethodSchema);
    methods.update("pix", { ...methods.get("pix"), disponivelVenda: true });
    // A method with a price table of its own. An order at another price that is paid with it is
    // sold too cheaply.
    const later = { nome: "Cartão em 10 vezes", tipoPagamento: "CARTAO CREDITO", tabelaPreco: "aprazo" };
    if (!methods.find("later")) methods.create({ ...later, disponivelVenda: true }, "later");
    // The name of the case is the name of the cashier, so `toldOf` finds the notices of this case
    // alone.
    const cashier = makeCashier(name);
    const { pedido } = await post<{ pedido: PedidoJson }>(by?.() ?? cashier, "/pedidos", { pedido: order });
    const sale = (path: string, body = {}, verb = "POST") => post(cashier, `/pedidos/${pedido.id}${path}`, body, verb);
    await steps(sale, cashier, pedido.id!);
    // Read after the steps, as they may have changed the total or cancelled the order.
    const { situacao, valorTotal } = orders(boss).get(pedido.id!);
    const payments = [{ ...payment, valorPago: valorTotal }];
    // A cancelled order can't be paid and is left as it is. The others are paid in full, so no sum
    // in the notice comes from an open rest.
    if (situacao === "PENDENTE") await post(cashier, `/pedidos/${pedido.id}/payments`, { payments });
    // Takes the sums out of the titles; a notice without one would show as undefined and fail.
    expect(toldOf(name).map(({ title }) => title?.match(/R\$\s(\S+)/)?.[1])).toEqual(told);
  });
});

it("and a visit at the price of an agreement, for somebody whom it does not name", async () => {
  const { id: serviceId = "" } = boss.records(ServicoSchema).create({ nome: "Exame", valorUnitario: 500 });
  boss.records(PartnershipServiceSchema).create({ partnershipId: "club", serviceId, amount: 150 });
  // The agreement lists one person. The two rounds below differ only in who claims its price.
  boss.records(PartnershipContactSchema).create({ partnershipId: "club", personId: "member", personName: "Sócia" });
  for (const [titularId, told] of [
    ["member", []],
    ["friend", ["350,00"]],
  ] as const) {
    const clerk = makeCashier(`clerk ${titularId}`);
    const group = boss.records(UserGroupSchema).get(clerk.user.orgs!.loja!.groupId!);
    const keys = ["consulta", "cria", "altera"].map((action) => [`vendas.autorizacao.${action}`, {}]);
    const permissions = { ...group.permissions, ...Object.fromEntries(keys) };
    // Changes the group, and not the clerk: whoever else is a cashier has these rights as well
    // from here on. Writing it again in the second round does no harm.
    boss.records(UserGroupSchema).update(group.id!, { ...group, permissions });
    const partnership = { partnershipId: "club", titularId };
    const { pedido } = await post<{ pedido: PedidoJson }>(clerk, "/authorized-sales", {
      pedido: { partnership, servicos: [{ servicoId: serviceId, quantidade: 1 }] },
    });
    const payments = [{ formaPagamentoId: "cash", valorPago: 150 }];
    await post(clerk, `/authorized-sales/${pedido.id}/payments`, { payments });
    // The member pays 150 by right. For the other one the difference to the usual 500 is told:
    // 350.
    expect(toldOf(`clerk ${titularId}`).map(({ title }) => title?.match(/R\$\s(\S+)/)?.[1])).toEqual(told);
  }
});

it("names who has taken an item off, and not the colleague who receives the rest", async () => {
  const order = await enter(salesman, { produtoId: "grinder", quantidade: 1 });
  const [taker, innocent] = [makeCashier("taker"), makeCashier("innocent")];
  // She adds a line of her own before she takes the grinder off, so the order isn't left empty and
  // can still be paid.
  await post(taker, `/pedidos/${order.id}/produtos`, { product: { id: "cup", produtoId: "coffee", quantidade: 1 } });
  await post(taker, `/pedidos/${order.id}/produtos/${order.produtos![0]!.id}`, {}, "DELETE");
  await post(innocent, `/pedidos/${order.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  expect(toldOf("innocent")).toEqual([]);
  // The grinder's 689 less the coffee's 40 that came in its place make 649. The one who received
  // the 40 had no part in it.
  expect(toldOf("taker")).toMatchObject([{ title: expect.stringMatching("649,00") }]);
});

it("who buys by card at his own prices is nobody's business, until friends seem to buy in his name", async () => {
  const otto = makeCashier("otto");
  const methods = boss.records(PaymentMethodSchema);
  // The notice has to work without cash in play, so the sales are paid by Pix.
  methods.update("pix", { ...methods.get("pix"), disponivelVenda: true });
  const sell = async (clienteId: string, quantidade = 1) => {
    const order = { pessoa: { id: clienteId }, produtos: [{ produtoId: "coffee", quantidade }] };
    const { pedido } = await post<{ pedido: PedidoJson }>(otto, "/pedidos", { pedido: order });
    const payments = [{ formaPagamentoId: "pix", valorPago: pedido.valorTotal }];
    await post(otto, `/pedidos/${pedido.id}/payments`, { payments });
    return pedido.id!;
  };
  // Looks just for the sum of returns and discounts; other notices about him are passed over.
  const told = () => toldOf("otto").flatMap(({ title }) => title?.match(/R\$\s(\S+) em devoluções/)?.[1] ?? []);
  const people = ["Rita", "Olga"].map((name) => boss.records(PersonSchema).create({ name }).id!);
  const clientes = people.map((clienteId) => ({ clienteId }));
  const itens = [{ produtoId: "coffee", preco: 30 }];
  boss
    .records(TabelaPrecoSchema)
    .create({ nome: "Amigas da casa", aplicacao: "APLICACAO_AUTOMATICA", clientes, itens });
  const [rita = "", olga = ""] = people;
  // Three sales at the price of 30, to two customers whom the table names. One of them has five
  // pieces, and still nothing is told.
  await sell(rita);
  const former = await sell(olga);
  await sell(rita, 5);
  expect(told()).toEqual([]);
  // The third purchase of the same customer on one day. From here on it looks as if others were
  // using her name, and this sale is told with the 10 that it saved.
  await sell(rita);
  expect(told()).toEqual(["10,00"]);
  // Far more than what she has bought two months ago.
  const createdAt = new Date(Date.now() - 60 * 86_400_000).toISOString();
  // Moves her purchase two months back, so that there is something older to compare with.
  orders(boss).update(former, { ...orders(boss).get(former), createdAt });
  await sell(olga, 3);
  // Three pieces pass although she bought a single one before.
  expect(told()).toEqual(["10,00"]);
  await sell(olga, 2);
  // Two more go beyond it. The 2 × 10 of this sale are added to the 10, while the three pieces
  // before stay uncounted.
  expect(told()).toEqual(["30,00"]);
});

it("and of cash that went back for a debt, where nobody has to release it", async () => {
  const eva = makeCashier("eva");
  const id = await makeDebt();
  const pagamento = { id: "paid", formaPagamentoId: "cash", valor: 100 };
  await post(eva, "/contas/add-pagamento", { id, pagamento });
  // The setting that asks for a release is off here, so the cash goes back at once and the notice
  // is what remains.
  await post(eva, "/contas/delete-pagamento", { id, pagamentoId: "paid" });
  expect(toldOf("eva")).toMatchObject([{ title: expect.stringMatching("100,00") }]);
});

it("and of debts that were paid without money", async () => {
  // Offered in sales, unlike the method of the earlier test that is refused. The payment is
  // accepted, and so it has to be told.
  const barter = { nome: "Permuta", tipoPagamento: "OUTROS", naoMovimentaCaixa: true, disponivelVenda: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(barter);
  const edna = makeCashier("edna");
  await post(edna, "/contas/add-pagamento", { id: await makeDebt(), pagamento: { formaPagamentoId, valor: 100 } });
  expect(toldOf("edna")).toMatchObject([{ title: expect.stringMatching("100,00") }]);
});

it("and of what goes far off a price where no limit is set, also if it is paid by Pix", async () => {
  const configs = boss.records(ConfigSchema);
  const known = configs.get("loja");
  // A limit of 0 means that none is set, so no release stops the discounts below.
  configs.update("loja", { ...known, vendas: { ...known.vendas, descontoMaximo: 0 } });
  const nadia = makeCashier("nadia");
  const sell = async (descontoValor: number) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(nadia, "/pedidos", { pedido: { descontoValor, produtos } });
    const payments = [{ formaPagamentoId: "pix", valorPago: pedido.valorTotal }];
    await post(nadia, `/pedidos/${pedido.id}/payments`, { payments });
  };
  // 60 of 689 are less than a tenth, and go unheard.
  await sell(60);
  expect(toldOf("nadia")).toEqual([]);
  await sell(688);
  // Of the 688 only what exceeds a tenth of the price is told: 688 - 68.90 = 619.10.
  expect(toldOf("nadia")).toMatchObject([{ title: expect.stringMatching("619,10") }]);
  configs.update("loja", known);
});

it("and of a down payment that goes to somebody else's purchase, of which its payer hears, too", async () => {
  const contacts = [{ id: "1", email: "alice@x.example" }];
  // Only she can be reached; the friend has no contacts, so no message is lost on him.
  const [alice, friend] = ["Alice Moura", "Fabio Moura"].map((name) =>
    boss.records(PersonSchema).create({ name, ...(name.startsWith("Alice") && { contacts }) }),
  );
  const pessoa = { id: alice!.id, nome: alice!.name };
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { pessoa, produtos } });
  // 300 of the 689 are hers by now, though the order is still open.
  await post(salesman, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 300 }] });
  const pia = makeCashier("pia");
  const add = async (quantidade: number) => {
    const line = { product: { produtoId: "coffee", quantidade } };
    return (await post<AddProductResponseJson>(pia, `/pedidos/${pedido.id}/produtos`, line)).product!.id!;
  };
  const remove = (id = "") => post(pia, `/pedidos/${pedido.id}/produtos/${id}`, {}, "DELETE");
  // What she has not paid for comes and goes unheard.
  await remove(await add(1));
  expect(mailsTo(shop.store, "alice@x.example")).toHaveLength(0);
  await add(20);
  // With 20 coffees for 800 in the order, the total rises although the grinder goes. She hears of
  // it all the same, as the grinder is what she had paid towards.
  await remove(pedido.produtos![0]!.id);
  expect(mailsTo(shop.store, "alice@x.example")).toHaveLength(1);
  const body = { pedido: { pessoa: { id: friend!.id } }, updateMask: { paths: ["pessoa"] } };
  // Another cashier changes the name, so the notice isn't part of what was told before.
  await post(makeCashier("petra"), `/pedidos/${pedido.id}`, body, "PUT");
  // The inbox has its newest notice at the end, unlike the mails, which begin with it.
  expect(inboxOf(boss, "loja.admin").at(-1)?.body).toMatch("de Alice Moura para Fabio Moura");
  expect(mailsTo(shop.store, "alice@x.example")).toHaveLength(2);

  // Nor does it help that the sale closes with what leaves it.
  const other = (await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { pessoa, produtos } })).pedido;
  const pay = (by: Context, valorPago: number) =>
    post(by, `/pedidos/${other.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  await pay(salesman, 300);
  await post(shop.as("pia"), `/pedidos/${other.id}/produtos`, { product: { produtoId: "coffee", quantidade: 20 } });
  // 300 and 500 make 800 towards 689 + 800 = 1489, so the order is still open here.
  await pay(shop.as("pia"), 500);
  // Without the grinder the total is just the 800 that were paid, and this step closes the sale.
  // The message must be sent although the order isn't open any more afterwards.
  await post(shop.as("pia"), `/pedidos/${other.id}/produtos/${other.produtos![0]!.id}`, {}, "DELETE");
  expect(orders(boss).get(other.id!).situacao).toBe("FECHADO");
  expect(mailsTo(shop.store, "alice@x.example")).toHaveLength(3);
});

it("and of a return that its finisher undoes although the customer holds its letter, or that is paid later by another", async () => {
  const quim = makeCashier("quim");
  const { id: personId, name: nome } = boss.records(PersonSchema).create({ name: "Rosa" });
  // The boss sells and receives, and quim makes the return. The line has a fixed id, by which the
  // return refers to it.
  const sold = async () => {
    const produtos = [{ id: "one", produtoId: "grinder", quantidade: 1 }];
    const order = { pessoa: { id: personId, nome }, produtos };
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: order });
    await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 689 }] });
    const body = { pedidoId: pedido.id, itens: [{ vendaItemId: "one", quantidade: 1 }] };
    return (await post<{ devolucao: DevolucaoJson }>(quim, "/devolucao/gera-from-pedido", body)).devolucao.id;
  };
  const undone = await sold();
  await post(quim, `/devolucao/${undone}/finaliza`, { gerarCartaCredito: true });
  // The letter is in the customer's hands when the return is undone. The goods go out again, so
  // the cancelling is told beside the return itself.
  await post(quim, `/devolucao/${undone}/cancela`, { motivo: "Engano" });
  const late = await sold();
  // The boss finishes this one without saying how it is paid. The letter comes later and from
  // quim, so it stands in his notice.
  await post(boss, `/devolucao/${late}/finaliza`, {});
  await post(quim, `/devolucao/${late}/carta-credito`, {});
  const [{ body = "" } = {}] = toldOf("quim");
  // Three lines with the newest first: the later payment, the cancelling, and the return that he
  // finished before it.
  expect(body.split("\n")).toEqual([
    expect.stringMatching(/paga depois a Rosa/),
    expect.stringMatching(/cancelada/),
    expect.stringMatching(/Devolução nº/),
  ]);
});

it("what an acquirer owes is settled by whoever looks after the bank, and not at the counter", async () => {
  // A debt of the voucher's company and not of a customer: it arises from a sale that was paid by
  // voucher.
  const owed = { tipo: "rec", descricao: "Vale", valor: 100, situacao: "PENDENTE", tipoPagamento: "VALE ALIMENTACAO" };
  const { id } = boss.records(ContasSchema).create(owed);
  const settle = (by: Context) =>
    outcome(post(by, "/contas/add-pagamento", { id, pagamento: { formaPagamentoId: "cash", valor: 100 } }));
  // The cashier tries first; if the boss settled it before, her refusal could have another reason.
  expect([await settle(makeCashier("odete")), await settle(boss)]).toEqual([
    expect.stringMatching("PERMISSION_DENIED"),
    "done",
  ]);
  // Where such debts are settled, those that nobody pays are told of.
  const vencimento = new Date(Date.now() - 10 * 86_400_000).toISOString();
  // Due ten days ago and still open. This is one of those that must be told.
  boss.records(ContasSchema).create({ ...owed, vencimento, valorAberto: 100, pessoaNome: "Vale", userName: "Odete" });
  // The settled one gets the same due day. So money for that day did arrive, which makes the open
  // one beside it stand out.
  boss.records(ContasSchema).update(id!, { ...boss.records(ContasSchema).get(id!), vencimento });
  // Whoever reads the bank's file once a week doesn't know yet what came after the last one.
  const later = new Date(Date.now() - 9 * 86_400_000).toISOString();
  // Due a day later than the last one that was paid. It may come with the next file of the bank,
  // so it isn't late yet and is missing from the result.
  boss.records(ContasSchema).create({ ...owed, vencimento: later, valorAberto: 100, pessoaNome: "Vale" });
  const ahead = new Date(Date.now() + 20 * 86_400_000).toISOString();
  // Paid long before its due day. If that day were taken as how far the payments have come,
  // everything due until then would seem late.
  const paidAhead = { situacao: "QUITADO", vencimento: ahead, ultimoPagamentoEm: vencimento };
  boss.records(ContasSchema).create({ ...owed, ...paidAhead });
  // Others enter all of a month at once, in any order.
  const long = new Date(Date.now() - 30 * 86_400_000).toISOString();
  // The reverse: an old one that was entered only today. The day of entry says nothing about which
  // debts the bank has covered.
  const paidLast = { situacao: "QUITADO", vencimento: long, ultimoPagamentoEm: new Date().toISOString() };
  boss.records(ContasSchema).create({ ...owed, ...paidLast });
  boss.records(ContasSchema).create({ ...owed, vencimento: long, valorAberto: 100, pessoaNome: "Elo" });
  // What the till's count has as another card isn't late, and as cash it never comes.
  const dataHoraFinal = new Date(Date.now() + 3_600_000).toISOString();
  // Two card debts that the count of the till explains: one turned up as another kind of card, one
  // as cash.
  for (const [valor, modalidade] of [
    [85, "CARTAO CREDITO"],
    [53, "DINHEIRO"],
  ] as const) {
    const card = { ...owed, vencimento, valor, valorAberto: valor, tipoPagamento: "CARTAO DEBITO", pessoaNome: "Visa" };
    boss.records(ContasSchema).create({ ...card, descricao: `Pedido Nº ${valor}` });
    // The count has too much of one kind and the same amount too little of debit cards, which
    // points to a sale that was entered with the wrong kind.
    const apuracoes = [
      { modalidade, diferenca: valor },
      { modalidade: "CARTAO DEBITO", diferenca: -valor },
    ];
    boss.records(FechamentoCaixaSchema).create({ situacao: "ACEITO", apuracoes, dataHoraFinal });
  }
  // Called twice as on two runs; the second one must not tell the same debts again.
  tellLateOperators(boss);
  tellLateOperators(boss);
  const told = inboxOf(boss, "loja.admin").filter(({ title }) => title?.includes("não chegaram"));
  const lines = told.flatMap(({ body = "" }) => body.split("\n")).toSorted();
  // Of the two card debts just the 53 appear, in the sum and in a line that says where the money
  // lies. The 85 will still come from a card company and are left out.
  expect(lines).toEqual([
    expect.stringMatching(/^Elo.*: 1 conta, R\$\s100,00$/),
    expect.stringMatching(/^Pedido Nº 53: .*53,00 a mais em Dinheiro/),
    expect.stringMatching(/^Vale, recebido por .*: 1 conta, R\$\s100,00$/),
    expect.stringMatching(/^Visa.*: 1 conta, R\$\s53,00$/),
  ]);
});

it("and of cash that went back, where nobody has to release it", async () => {
  const iris = makeCashier("iris");
  const { id } = await enter(iris, { produtoId: "grinder", quantidade: 1 });
  // Paid with 700 for 689, so 11 went back as change.
  const payments = [{ id: "paid", formaPagamentoId: "cash", valorPago: 700 }];
  await post(iris, `/pedidos/${id}/payments`, { payments });
  await post(iris, `/pedidos/${id}/payments/paid/cancel`, { reason: "Engano" });
  // What counts is the 689 that the sale had received, and not the 700 that were handed over.
  expect(toldOf("iris")).toMatchObject([{ title: expect.stringMatching("689,00") }]);
  // She had only typed the wrong kind.
  await post(iris, `/pedidos/${id}/payments`, {
    payments: [{ id: "right", formaPagamentoId: "pix", valorPago: 689 }],
  });
  // The same sale is paid again by Pix. Nothing is missing any more, and the notice is withdrawn.
  expect(toldOf("iris")).toEqual([]);
});

describe("no payment hides behind the id of another", () => {
  const begin = async (pessoa?: PedidoJson["pessoa"]) =>
    (
      await post<{ pedido: PedidoJson }>(salesman, "/pedidos", {
        pedido: { pessoa, produtos: [{ produtoId: "grinder", quantidade: 1 }] },
      })
    ).pedido.id!;
  const pay = (id: string, payments: PedidoPagamentoJson[], more = {}) =>
    post(salesman, `/pedidos/${id}/payments`, { payments, ...more });

  it("in one call", async () => {
    // Two payments, 680 and 9, that make up the price under one id. If the second one were taken
    // for a repetition of the first, the sale could close with part of the money missing from the
    // books.
    const twins = [680, 9].map((valorPago) => ({ id: "twin", formaPagamentoId: "cash", valorPago }));
    const id = await begin();
    expect(await outcome(pay(id, twins))).toMatch("identificador próprio");
    // Planned payments aren't posted yet, but they will be, so the ids have to differ here too.
    expect(await outcome(pay(id, twins, { skipFinancialPostings: true }))).toMatch("identificador próprio");
  });

  it("in another document, at once or as planned", async () => {
    const { id: personId = "", name: nome } = boss.records(PersonSchema).create({ name: "Amiga do crédito" });
    const methods = boss.records(PaymentMethodSchema);
    const terms = { tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true, disponivelVenda: true };
    const { id: formaPagamentoId } = methods.create({ nome: "Cashback da loja", ...terms });
    // 20_00 are R$ 20,00 in hundredths.
    creditCashback(boss, { personId, personName: nome }, { amount: 20_00, originId: "gift" });
    const friend = { id: personId, nome };
    const dear = await begin(friend);
    const used = (id: string, valorPago: number) => [{ id, formaPagamentoId, valorPago }];
    await pay(await begin(friend), used("k", 5));
    // This id contains that of the dear order. If the books joined order and payment id in the
    // same manner, the use here could pass for one of that order.
    await pay(await begin(friend), used(`k-${dear}`, 5));
    // Twice 5 are used, so 10 are left. The refusal names them, which shows that the 689 were held
    // against the balance and not taken as already posted.
    expect(await outcome(pay(dear, used("k", 689)))).toMatch("R$ 10,00 de cashback");
    // A small and a large payment with the same id in two orders, both merely planned.
    const planned = [[await begin(friend), 5] as const, [await begin(friend), 689] as const];
    for (const [id, amount] of planned) await pay(id, used("plan", amount), { skipFinancialPostings: true });
    // Kept as functions, so that the second one starts only after the first has finished and used
    // its 5.
    const ends = planned.map(
      ([id]) =>
        () =>
          outcome(post(salesman, `/pedidos/${id}/effectuate`, {})),
    );
    expect(await ends[0]!()).toBe("done");
    // 10 less 5 leaves 5, so the large one fails for want of cashback instead of hiding behind the
    // small one.
    expect(await ends[1]!()).toMatch("R$ 5,00 de cashback");
  });

  it("so that taking it back returns the credit which that other one has used", async () => {
    const { id: personId = "", name: nome } = boss.records(PersonSchema).create({ name: "Amiga do troco" });
    const friend = { id: personId, nome };
    const methods = boss.records(PaymentMethodSchema);
    const wallet = { tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true, disponivelVenda: true };
    const { id: cashback } = methods.create({ nome: "Cashback de amigas", ...wallet });
    const letters = methods.create({ nome: "Carta", tipoPagamento: "CARTA CREDITO", disponivelVenda: true });
    creditCashback(boss, { personId, personName: nome }, { amount: 689_00, originId: "won" });
    const letter = issueLetter(boss, { pessoa: friend, valor: 689 });
    // The balances of the letter and of the cashback; both stand at 0 once the two sales below are
    // paid.
    const left = () => [
      boss.records(CartaCreditoSchema).get(letter.id!).saldo,
      boss.records(CashbackSchema).first({ match: { personId } })!.balance,
    ];
    // The keys are used as payment ids. The same ids come back in the orders of the loop further
    // down.
    const used = {
      c1: { formaPagamentoId: cashback },
      k1: { formaPagamentoId: letters.id, cartaCreditoId: letter.id },
    };
    for (const [id, payment] of Object.entries(used))
      await post(boss, `/pedidos/${await begin(friend)}/payments`, { payments: [{ id, valorPago: 689, ...payment }] });
    expect(left()).toEqual([0, 0]);
    for (const id of Object.keys(used)) {
      const stranger = await begin();
      // A payment in cash that bears the id of the other one and even names the letter. Neither of
      // them was spent here.
      await pay(stranger, [{ id, formaPagamentoId: "cash", cartaCreditoId: letter.id, valorPago: 689 }]);
      // The order gets the friend's name after it was paid, so the customer fits the credit too.
      await post(
        boss,
        `/pedidos/${stranger}`,
        { id: stranger, pedido: { pessoa: friend }, updateMask: { paths: ["pessoa"] } },
        "PUT",
      );
      await post(boss, `/pedidos/${stranger}/payments/${id}/cancel`, { reason: "Era no Pix" });
    }
    // Cancelling gives back cash and nothing else. Looking for what to return by the payment id
    // alone would fill up a balance that another sale has used.
    expect(left()).toEqual([0, 0]);
  });
});

it("a closed sale keeps its warranty and the place of its goods", async () => {
  const order = await enter(salesman, { produtoId: "coffee", quantidade: 1 });
  const payments = [{ formaPagamentoId: "cash", valorPago: 40 }];
  await post(salesman, `/pedidos/${order.id}/payments`, { payments });
  // A longer warranty and another stock both change what was agreed or where the goods come from,
  // after the sale is done.
  for (const change of [{ diasGarantia: 9999 }, { estoqueId: "depot" }]) {
    const body = { pedido: change, updateMask: { paths: Object.keys(change) } };
    expect(await outcome(post(salesman, `/pedidos/${order.id}`, body, "PUT"))).toMatch("já está fechado");
  }
  const body = { pedido: { diasGarantia: 90 }, updateMask: { paths: ["diasGarantia"] } };
  // Correcting the warranty stays possible for whoever has the right.
  expect(await outcome(post(boss, `/pedidos/${order.id}`, body, "PUT"))).toBe("done");
});

it("what guests have had stays so when their bill is joined with a new one", async () => {
  const lara = makeCashier("lara");
  const open = async (number: number, produtoId: string) => {
    const order = { produtos: [{ produtoId, quantidade: 1 }], consumptionControl: { type: "table", number } };
    return (await post<{ pedido: PedidoJson }>(lara, "/pedidos", { pedido: order })).pedido;
  };
  const served = await open(5, "grinder");
  // These guests have asked for their bill, so what they had is fixed. The other two tables are
  // still open.
  await post(lara, "/mesas/closing", { orderId: served.id, requested: true });
  const fresh = await open(19, "coffee");
  const freed = await open(18, "grinder");
  await post(lara, "/mesas/release", { orderId: freed.id });
  // Releasing a table drops its bill with the grinder unpaid: 689.
  expect(toldOf("lara")).toMatchObject([{ title: expect.stringMatching("689,00") }]);
  const sources = [served, fresh].map(({ id }) => ({ orderId: id }));
  // The bill of the first guests goes into the newer one, which has no request for its bill yet.
  await post(lara, "/mesas/merge", { sources, targetNumber: 19 });
  // Nor do those who came later pay it unseen.
  expect(toldOf("lara")).toMatchObject([{ title: expect.stringMatching("1.378,00") }]);
  // Found by its product, since the merged bill need not keep the ids of the lines.
  const line = orders(boss)
    .get(fresh.id!)
    .produtos!.find(({ produtoId }) => produtoId === "grinder")!;
  await post(lara, `/pedidos/${fresh.id}/produtos/${line.id}`, {}, "DELETE");
  // The grinder is removed from the joined bill. It was fixed before the merge and still is, so a
  // third 689 makes 2067.
  expect(toldOf("lara")).toMatchObject([{ title: expect.stringMatching("2.067,00") }]);
});

it("a typed fiscal note without a sale asks for more than the right to issue notes of sales", async () => {
  // A note that somebody types freely: a grinder for 1, with a payment that fits.
  const nota = { produtos: [{ produtoId: "grinder", quantidade: 1, valorUnitario: 1 }], pagamentos: [{ valor: 1 }] };
  const { nfe } = await post<{ nfe: { id: string } }>(salesman, "/nfce", { nfe: nota });
  // Typing it is allowed; issuing it is what needs the further right.
  expect(await outcome(post(salesman, `/nfce/${nfe.id}/emitir`, {}))).toMatch("não tem uma venda");
  const { id } = await enter(salesman, { produtoId: "grinder", quantidade: 1 });
  // Linking it to an open order doesn't help, because the note still says what was typed and not
  // what was sold.
  const link = post(salesman, `/pedidos/${id}/vincula-nf-manual`, { nfeId: nfe.id, nfeTipo: "nfce" });
  expect(await outcome(link)).toMatch("a partir da venda");
  const whole = { nota, idempotencyKey: "once" };
  // Typing and issuing in a single call meets the same check.
  expect(await outcome(post(salesman, "/nfce/nova/emitir", whole))).toMatch("não tem uma venda");
});

it("whoever looks after the users hears when somebody else takes the customers along", async () => {
  const take = async (who: Context) => post(who, "/pessoas/export", { format: "EXPORT_FORMAT_CSV" });
  const told = () => mailsTo(shop.store, "loja.admin@x.example").filter(({ subject }) => subject.includes("baixou"));
  await take(salesman);
  // The register is still small, so a file of it is nothing unusual.
  expect(told()).toEqual([]);
  for (let number = 0; number < 200; number++) boss.records(PersonSchema).create({ name: `Cliente ${number}` });
  await take(boss);
  // The boss looks after the users himself and isn't told of his own download.
  expect(told()).toEqual([]);
  await take(salesman);
  // The 200 customers and those of the tests before; the pattern leaves the exact count open.
  expect(told()).toMatchObject([{ text: expect.stringMatching(/baixou um arquivo com o cadastro de 2\d\d pessoas/) }]);
  await post(salesman, "/reports/data", { datasource: "person" });
  await post(salesman, "/pessoas/report", {});
  await post(salesman, "/pessoas/list", {});
  // The data of a report, the printed list and the plain list show the same people, and each adds
  // a message to the first one.
  expect(told()).toHaveLength(4);
  // The same people in two smaller files, the first of them taken each day.
  const part = (operator: string) =>
    post(salesman, "/pessoas/export", {
      filter: { conditions: [{ fieldName: "name", operator, value: "Cliente 2" }] },
    });
  // The same part three times. These are the same people, so they are counted once and stay below
  // what is worth a message.
  for (let day = 0; day < 3; day++) await part("LT");
  expect(told()).toHaveLength(4);
  await part("GTE");
  // The second part completes the register. People are counted over several days, so splitting the
  // file doesn't keep it quiet.
  expect(told()).toHaveLength(5);
  expect(told()[0]).toMatchObject({
    text: expect.stringMatching(/em poucos dias arquivos com o cadastro de 2\d\d pessoas/),
  });
  const subscribe = (email: string) =>
    post(salesman, "/report-subscriptions", {
      subscription: { reportName: "PessoasLista", email, periodicidade: "PERIODICIDADE_DIARIA", hora: 8 },
    });
  for (const email of ["bruno@x.example", "eu@fora.example"]) await subscribe(email);
  // A report to his own mailbox is fine. The other one would go on leaving the company every day,
  // so the boss hears of it.
  expect(
    mailsTo(shop.store, "loja.admin@x.example").filter(({ subject }) => subject.includes("agendou")),
  ).toMatchObject([{ text: expect.stringMatching("para eu@fora.example") }]);
});

it("whoever asks how often each address of customers occurs has their register, and is told of by mail", async () => {
  // A single person with 200 mailboxes. It is the number of addresses that has to count here, and
  // not that of people.
  const contacts = Array.from({ length: 200 }, (_, number) => ({ id: `${number}`, email: `c${number}@x.example` }));
  boss.records(PersonSchema).create({ name: "Família", contacts });
  const told = () => mailsTo(shop.store, "loja.admin@x.example").filter(({ subject }) => /^gil baixou/.test(subject));
  const gil = makeCashier("gil");
  const count = (fieldName: string) => post(gil, "/filters/facets", { module: "person", facetFields: [fieldName] });
  // Counting names gives no addresses away.
  await count("name");
  expect(told()).toEqual([]);
  await count("contacts.email");
  // The answer lists how often each value occurs, so asking for the mailboxes returns them all, as
  // an export would.
  expect(told()).toHaveLength(1);
});

it("a receipt says who has received the money, and on which day, unless somebody may correct it", async () => {
  const iara = makeCashier("iara");
  const recibo = { tipo: "r", pessoaNome: "Amiga", valor: 5000, referente: "Quitação", recebidoPor: "Dona Rosa" };
  const make = async (who: Context, path: string, body: object) =>
    (await post<{ recibo: ReciboJson }>(who, path, body)).recibo;
  const past = "2026-01-01T00:00:00.000Z";
  const typed = { recibo: { ...recibo, dataHoraRegistro: past } };
  const hers = await make(boss, "/recibo/create", typed);
  // The boss may correct receipts, so both what he typed as the receiver and the day in the past
  // are kept.
  expect(hers).toMatchObject({ recebidoPor: "Dona Rosa", dataHoraRegistro: past });
  for (const [path, body] of [
    ["/recibo/create", typed],
    ["/recibo/clone", { id: hers.id }],
  ] as const) {
    // For the cashier both are replaced by her own name and today. The copy is tried as well,
    // since it starts from a receipt that has the other name and day in it.
    const { recebidoPor, dataHoraRegistro = "" } = await make(iara, path, body);
    expect([recebidoPor, dayOf(dataHoraRegistro)]).toEqual(["iara", today()]);
  }
  // A file could bring many receipts with such members, and it is closed to her altogether.
  expect(await outcome(post(iara, "/recibo/import", { recibos: [typed.recibo] }))).toMatch("PERMISSION_DENIED");
});

it("a coupon is used up and given free by sales alone", async () => {
  // Two uses are allowed, so the limit isn't what stops the first, unknown order.
  const coupon = { code: "FESTA", usageLimit: 2 };
  const rule = { nome: "Festa", tipo: "TIPO_DESCONTO_CUPOM", todosOsItens: true, descontoPercentual: 5, coupon };
  await post(boss, "/descontos", { desconto: rule });
  const use = (orderId: string) => outcome(post(salesman, "/descontos/cupom/usa", { code: "FESTA", orderId }));
  // Without an order behind it, the call would only wear the coupon out for others.
  expect(await use("nothing")).toMatch("PERMISSION_DENIED");
  const order = await enter(salesman, { produtoId: "coffee", quantidade: 1 });
  expect(await use(order.id!)).toBe("done");
  // 40 less 5 percent: the coupon is in the price by now.
  const payments = [{ formaPagamentoId: "cash", valorPago: 38 }];
  await post(salesman, `/pedidos/${order.id}/payments`, { payments });
  // The sale is paid and has had its discount. Giving the coupon free would allow one more use
  // than the company has set.
  expect(await outcome(post(salesman, "/descontos/cupom/libera", { code: "FESTA", orderId: order.id }))).not.toBe(
    "done",
  );
});

it("a debt bears the name of the register, whatever the sale says", async () => {
  const person = boss.records(PersonSchema).create({ name: "Rita Lima", cpfCnpj: "52998224725" });
  // Refers to the true record but carries another name and number.
  const invented = { id: person.id, nome: "Fulano Inventado", cpfCnpj: "11144477735" };
  // Another number for the note stays as it was typed.
  const registered = { nome: "Rita Lima", cpfCnpj: "11144477735" };
  const produtos = [{ produtoId: "coffee", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", {
    pedido: { pessoa: invented, produtos },
  });
  // The name comes back as the register has it, while the typed number stays for the fiscal note.
  expect(pedido.pessoa).toMatchObject(registered);
  const body = { pedido: { pessoa: invented }, updateMask: { paths: ["pessoa"] } };
  // A change of the order goes another way than a new one, and must end in the same.
  const { pedido: changed } = await post<{ pedido: PedidoJson }>(salesman, `/pedidos/${pedido.id}`, body, "PUT");
  expect(changed.pessoa).toMatchObject(registered);

  // Nor does an open order that came with a file, and the debt is hers by her own number.
  const sold = [{ ...produtos[0], valorUnitario: 40 }];
  const file = { numero: 9500, situacao: "PENDENTE", pessoa: invented, produtos: sold };
  const data = JSON.stringify([file]);
  // The file brings the invented name into an open order, which then gets the usual change on top.
  await post(salesman, "/pedidos/importa", { tipo: "ped", importPedido: true, data });
  const { id } = orders(boss).first({ match: { numero: 9500 } })!;
  await post(salesman, `/pedidos/${id}`, body, "PUT");
  expect(orders(boss).get(id!).pessoa).toMatchObject(registered);
  const credit = { nome: "Fiado", tipoPagamento: "CREDIARIO", lancarContasReceber: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(credit);
  await post(boss, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId, valorPago: 40, numeroParcelas: 1 }] });
  // The debt takes the number of the register too, unlike the order, where the typed one stands.
  // Otherwise it would be somebody else's by its number.
  expect(boss.records(ContasSchema).first({ match: { pessoaId: person.id } })).toMatchObject({
    pessoaNome: "Rita Lima",
    pessoaCpfCnpj: "52998224725",
  });
});

it("who has paid hears that the goods go to another address", async () => {
  const contacts = [{ id: "1", email: "ines@x.example", phone: "(31) 98888-7777" }];
  const { id, name: nome } = boss.records(PersonSchema).create({ name: "Inês", contacts });
  const at = (address: string) => ({ delivery: { address: { address, number: "10" } } });
  const sold = { pessoa: { id, nome }, ...at("Rua da Inês"), produtos: [{ produtoId: "coffee", quantidade: 1 }] };
  const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: sold });
  // Paid from here on, so a change of the address concerns goods that are hers.
  await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  // Sends the goods elsewhere. The same change is used again for other orders further down.
  const body = { pedido: at("Rua do Bruno"), updateMask: { paths: ["delivery"] } };
  // Nor does he get round it by saying that they have arrived.
  const arrived = { pedido: { dataHoraEntrega: new Date().toISOString() }, updateMask: { paths: ["dataHoraEntrega"] } };
  // Goods that have arrived can't be redirected, so this mark would make the next change look
  // harmless. She must hear of it nevertheless.
  await post(salesman, `/pedidos/${pedido.id}`, arrived, "PUT");
  await post(salesman, `/pedidos/${pedido.id}`, body, "PUT");
  expect(mailsTo(shop.store, "ines@x.example").map(({ text }) => text)).toContainEqual(
    expect.stringMatching("vai para outro endereço"),
  );
  // The order keeps who did it as well, for whoever looks into it later.
  expect(orders(boss).get(pedido.id!).events!.at(-1)).toMatchObject({ userId: "bruno" });
  const { delivery } = orders(boss).get(pedido.id!);
  // The address stays, but the driver would follow the words beside it.
  const instructed = { ...delivery, deliveryInstructions: "MUDOU: Rua do Amigo" };
  await post(salesman, `/pedidos/${pedido.id}`, { ...body, pedido: { delivery: instructed } }, "PUT");
  // The newest mail stands first.
  expect(mailsTo(shop.store, "ines@x.example")[0]!.text).toMatch("tem outras instruções para a entrega");
  // The address may stand beside her name alone.
  const placed = { ...sold, delivery: undefined, pessoa: { id, nome, endEndereco: "Rua da Inês" } };
  const { pedido: second } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: placed });
  await post(boss, `/pedidos/${second.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  const elsewhere = {
    pedido: { delivery: { deliveryInstructions: "Rua do Amigo" } },
    updateMask: { paths: ["delivery"] },
  };
  await post(salesman, `/pedidos/${second.id}`, elsewhere, "PUT");
  // This order has no delivery address; hers stands with the customer. The number in the text
  // makes sure that the message is about the second order and not the one before.
  expect(mailsTo(shop.store, "ines@x.example")[0]!.text).toMatch(`Nº ${second.numero} tem outras instruções`);
  // Or wait at the counter.
  const fetched = { delivery: { deliveryMethod: "DELIVERY_METHOD_PICKUP" } };
  await post(salesman, `/pedidos/${pedido.id}`, { pedido: fetched, updateMask: { paths: ["delivery"] } }, "PUT");
  // Waiting at the counter, the goods could be fetched by anybody who names the order.
  expect(mailsTo(shop.store, "ines@x.example").map(({ text }) => text)).toContainEqual(
    expect.stringMatching("não vai mais para o seu endereço"),
  );

  // Nor are those that she wanted to fetch brought anywhere.
  await post(salesman, `/pedidos/${pedido.id}`, body, "PUT");
  // From the counter to another address is told as well, so there are two messages of this kind by
  // now.
  expect(mailsTo(shop.store, "ines@x.example").filter(({ text }) => text.includes("vai para outro"))).toHaveLength(2);

  // So does whoever gets them at the address of the register, and nobody need tell a customer who can't be reached.
  const address = [{ id: "home", address: "Rua da Nádia", number: "1" }];
  const previsaoEntrega = new Date(Date.now() + 86_400_000).toISOString();
  // Makes a paid order and returns its id. Unless told otherwise it is promised for tomorrow,
  // which means that it has yet to be brought.
  const order = async (pessoa: object, promised: object = { previsaoEntrega }) => {
    const { pedido: made } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", {
      pedido: { pessoa, ...promised, produtos: [{ produtoId: "coffee", quantidade: 1 }] },
    });
    await post(boss, `/pedidos/${made.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
    return made.id!;
  };
  const nadia = boss
    .records(PersonSchema)
    .create({ name: "Nádia", address, contacts: [{ id: "1", email: "nadia@x.example" }] });
  // The order itself has no address, so the one in her record counts as the one from which the
  // goods are turned away.
  await post(salesman, `/pedidos/${await order({ id: nadia.id })}`, body, "PUT");
  await order({ id: nadia.id });
  const person = { address: [{ id: "home", address: "Rua do Bruno", number: "12" }] };
  // Here the order isn't touched at all. Changing the address in the record moves the goods of the
  // second order just as well.
  await post(salesman, "/pessoas", { id: nadia.id, person, updateMask: { paths: ["address"] } }, "PUT");
  expect(mailsTo(shop.store, "nadia@x.example")).toHaveLength(2);
  // A truck also takes what was sold without a day for it.
  boss.records(ShipmentSchema).create({ number: 1 });
  const olga = boss
    .records(PersonSchema)
    .create({ name: "Olga", address, contacts: [{ id: "1", email: "olga@x.example" }] });
  // What was sold at the till she has taken along.
  for (const more of [{}, { deviceInfo: { appType: "APP_TYPE_PDV" } }]) await order({ id: olga.id }, more);
  const all = { person: { ...person, name: "Amiga do Bruno" }, updateMask: { paths: ["address", "name"] } };
  await post(salesman, "/pessoas", { id: olga.id, ...all }, "PUT");
  // One message for the name and one for the address. The latter speaks of a single order, so the
  // one from the till isn't among them.
  expect(mailsTo(shop.store, "olga@x.example").map(({ text }) => text)).toEqual([
    expect.stringMatching("seu cadastro agora está em outro nome"),
    expect.stringMatching(/de Pedido Nº \d+ agora vai para outro endereço/),
  ]);
  // An order without a day goes there as well.
  const { pedido: plain } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", {
    pedido: { pessoa: { id: nadia.id }, produtos: [{ produtoId: "coffee", quantidade: 1 }] },
  });
  await post(boss, `/pedidos/${plain.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  const moved = { pessoa: { ...plain.pessoa, endEndereco: "Rua do Primo" } };
  await post(salesman, `/pedidos/${plain.id}`, { pedido: moved, updateMask: { paths: ["pessoa"] } }, "PUT");
  expect(mailsTo(shop.store, "nadia@x.example").map(({ text }) => text)).toContainEqual(
    expect.stringMatching("vai para outro endereço"),
  );
  // This customer is a mere name without contacts. As he can't be told, the boss gets the notice.
  await post(salesman, `/pedidos/${await order({ nome: "Zé", endEndereco: "Rua do Zé" })}`, body, "PUT");
  expect(inboxOf(boss, "loja.admin").map(({ title }) => title)).toContain(
    "Bruno mudou 1 vez o endereço de entregas pagas hoje",
  );
  // A mailbox that he has typed for her himself may be his own.
  const carmem = { name: "Carmem", contacts: [{ id: "1", email: "carmem@x.example" }] };
  const { person: hers } = await post<{ person: PersonJson }>(salesman, "/pessoas", { person: carmem });
  // Or one by which a visitor has made her record before she ever came.
  const visitors = new Context(shop.store, { orgId: "loja" }).records(PersonSchema);
  const dora = visitors.create({ name: "Dora", contacts: [{ id: "1", email: "dora@x.example" }] });
  for (const { id: buyer } of [hers, dora])
    await post(salesman, `/pedidos/${await order({ id: buyer, endEndereco: "Rua dela" })}`, body, "PUT");
  // These two and the one before make three. For both, a mail might reach the wrong person, so it
  // is the boss who hears.
  expect(inboxOf(boss, "loja.admin").map(({ title }) => title)).toContain(
    "Bruno mudou 3 vezes o endereço de entregas pagas hoje",
  );

  // Nor does a link to pay go to another mailbox without her knowledge.
  const owed = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { ...sold, pessoa: { id, nome } } });
  // The order is unpaid and keeps her name; just the mailbox differs to which the link for paying
  // would go.
  const pessoa = { ...owed.pedido.pessoa, email: "cobranca@x.example" };
  await post(salesman, `/pedidos/${owed.pedido.id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } }, "PUT");
  // Not even if the sale was nobody's for a moment.
  const write = (next: object) =>
    post(
      salesman,
      `/pedidos/${owed.pedido.id}`,
      { pedido: { pessoa: next }, updateMask: { paths: ["pessoa"] } },
      "PUT",
    );
  // First to nobody in particular, then back to her with another mailbox. Compared with the step
  // before, it would look like a first entry.
  await write({ nome: "Consumidor" });
  await write({ ...pessoa, email: "outra@x.example" });
  const told = mailsTo(shop.store, "ines@x.example").map(({ text }) => text);
  // One for the direct change and one for the detour.
  expect(told.filter((text) => text?.includes("agora vão para outro e-mail"))).toHaveLength(2);
  // Her own phone is no other one, however it is written.
  await write({ ...pessoa, email: "ines@x.example", telefone: "+55 31 98888-7777" });
  expect(mailsTo(shop.store, "ines@x.example")).toHaveLength(told.length);

  // It was never her purchase, if whoever has just typed her name corrects it at once.
  const heard = mailsTo(shop.store, "nadia@x.example").length;
  const produtos = [{ produtoId: "coffee", quantidade: 2 }];
  // The salesman types the wrong customer himself and receives 10 of 80 before he notices.
  const slip = { pessoa: { id: nadia.id }, previsaoEntrega, produtos };
  const { pedido: wrong } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: slip });
  await post(salesman, `/pedidos/${wrong.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 10 }] });
  const right = { pedido: { pessoa: { id, nome } }, updateMask: { paths: ["pessoa"] } };
  await post(salesman, `/pedidos/${wrong.id}`, right, "PUT");
  // The purchase was hers for a moment by mistake only, so a message about goods that she never
  // ordered would just confuse her.
  expect(mailsTo(shop.store, "nadia@x.example")).toHaveLength(heard);

  // A guest of the online store is told where she has asked for it, whatever address stands in the order by now.
  const paid = { formaPagamentoId: "cash", valorPago: 40, situacao: "EFETIVADO" as const };
  // Written directly into the store, as an order that a guest has placed and paid online. `avulso`
  // says that there is no record of the customer, so the order alone knows her mailbox.
  const bought = orders(boss).create({
    ...{
      tipo: "ped",
      numero: 9700,
      situacao: "FECHADO",
      deviceInfo: { appType: "APP_TYPE_STORE" },
      pagamentos: [paid],
    },
    ...at("Rua da Hóspede"),
    pessoa: { nome: "Lia", email: "lia@x.example", avulso: true },
    servicos: [{ id: "wrap", servicoNome: "Embalagem", quantidade: 1, valorUnitario: 40, total: 40 }],
  });
  // The mailbox is exchanged first, so that the message about the address would go to the
  // salesman.
  await post(
    salesman,
    `/pedidos/${bought.id}`,
    { pedido: { pessoa: { nome: "Lia", email: "bruno@x.example" } }, updateMask: { paths: ["pessoa"] } },
    "PUT",
  );
  await post(salesman, `/pedidos/${bought.id}`, body, "PUT");
  // It goes to the one with which she has ordered.
  expect(mailsTo(shop.store, "lia@x.example").map(({ text }) => text)).toContainEqual(
    expect.stringMatching("vai para outro endereço"),
  );

  // What she took along yesterday is brought to nobody today without her knowledge.
  const taken = { pessoa: { id: nadia.id, endEndereco: "" }, produtos: [{ produtoId: "coffee", quantidade: 1 }] };
  // An empty address and no day for delivery: she has taken the coffee along.
  const { pedido: gone } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: taken });
  await post(boss, `/pedidos/${gone.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  // A day and an address are added later, which turns it into goods to be delivered.
  const again = {
    pedido: { previsaoEntrega, ...at("Rua da Amiga") },
    updateMask: { paths: ["previsaoEntrega", "delivery"] },
  };
  await post(salesman, `/pedidos/${gone.id}`, again, "PUT");
  expect(mailsTo(shop.store, "nadia@x.example").map(({ text }) => text)).toContainEqual(
    expect.stringMatching("vai para outro endereço"),
  );
  const { pedido: other } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", {
    pedido: { produtos: taken.produtos },
  });
  await post(boss, `/pedidos/${other.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
  // The sale had no name when it was paid. With one and an address it would now be brought to
  // somebody, and as nobody can be asked, the boss is told.
  const named = { pessoa: { nome: "João", endEndereco: "Rua do João" } };
  await post(salesman, `/pedidos/${other.id}`, { pedido: named, updateMask: { paths: ["pessoa"] } }, "PUT");
  expect(inboxOf(boss, "loja.admin").map(({ body }) => body)).toContainEqual(expect.stringContaining("Rua do João"));
  // Whoever asks for his name at the till afterwards has his goods, with stages and without: that calls nobody.
  const calls = inboxOf(boss, "loja.admin").length;
  const friend = { pessoa: { id: nadia.id, nome: "Nádia", endEndereco: "Rua da Nádia" } };
  const pipelines = boss.records(AcompanhamentoSchema);
  // Once without stages and once with the default ones for orders, since with stages a sale might
  // seem unfinished after its payment.
  for (const pipeline of [undefined, defaultPipelines.find(({ type }) => type === "ORDER")]) {
    if (pipeline) pipelines.create(pipeline, pipeline.id);
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos: taken.produtos } });
    // Makes sure that the second round really has a stage; otherwise it would repeat the first one
    // unnoticed.
    expect(Boolean(pedido.acompanhamento?.id)).toBe(Boolean(pipeline));
    await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 40 }] });
    await post(salesman, `/pedidos/${pedido.id}`, { pedido: friend, updateMask: { paths: ["pessoa"] } }, "PUT");
    const { dataHoraEntrega, dataHoraFechamento } = orders(boss).get(pedido.id!);
    // Handed over at the moment of closing, so the name and address that come later send the goods
    // nowhere.
    expect(dataHoraEntrega).toBe(dataHoraFechamento);
    if (pipeline) pipelines.remove(pipeline.id!);
  }
  expect(inboxOf(boss, "loja.admin")).toHaveLength(calls);
});

it("the kitchen makes nothing that is hidden in a bottle of water", async () => {
  const produtos = [{ produtoId: "coffee", quantidade: 1, composicao: [{ produtoId: "grinder", quantidade: 2 }] }];
  const { pedido } = await post<{ pedido: PedidoJson }>(salesman, "/pedidos", { pedido: { produtos } });
  // The parts are sent a second time with a change, since the first answer has dropped them
  // already.
  const line = { ...pedido.produtos![0], composicao: produtos[0]!.composicao };
  await post(salesman, `/pedidos/${pedido.id}/produtos/${line.id}`, { product: line }, "PUT");
  // The coffee isn't composed of anything in the register, so parts don't belong there. The
  // kitchen would otherwise read two grinders under a cheap line.
  expect(orders(boss).get(pedido.id!).produtos![0]!.composicao ?? []).toEqual([]);
});

it("goods are called and measured as the register has them, so that whoever loads them takes the right ones", async () => {
  const { id: glass } = boss
    .records(ProdutoSchema)
    .create({ nome: "Vidro", un: "M2", valorUnitario: 320, situacao: "ATIVO" });
  const sell = async (line: PedidoProdutoJson) => {
    const body = { pedido: { produtos: [{ quantidade: 1, ...line }] } };
    return (await post<{ pedido: PedidoJson }>(salesman, "/pedidos", body)).pedido.produtos![0]!;
  };
  // Sends a name and a code of its own beside the product's id, and returns the name that the
  // order keeps.
  const named = async (nome: string) => (await sell({ produtoId: "coffee", nome, codigo: "9003" })).nome;
  const { nome: coffee } = boss.records(ProdutoSchema).get("coffee");
  // What was typed moves into brackets behind the registered name. If the typed text begins with
  // that name and a comma, just the rest is kept, but "Cafés" is another word, and not the name
  // with something added.
  expect([await named("Moedor"), await named(`${coffee}, moído`), await named(`${coffee}s finos`)]).toEqual(
    ["Moedor", "moído", `${coffee}s finos`].map((own) => `${coffee} (${own})`),
  );

  const cut = { produtoId: glass, comprimento: 3, largura: 2 };
  // 3 by 2 metres are 6 m², so a quantity of 0.1 would charge a sliver for the whole pane. The
  // answer names both figures.
  expect(await outcome(sell({ ...cut, quantidade: 0.1 }))).toMatch("dão 6 m², e a quantidade é 0,1");
  // With the right quantity the price is 6 × 320 = 1920.
  expect(await sell({ ...cut, quantidade: 6 })).toMatchObject({ valorTotal: 1920 });
  // A hundred metres stand on no list for what is sold by the piece.
  expect((await sell({ produtoId: "coffee", comprimento: 100 })).comprimento).toBeFalsy();
});

it("a voucher's company owes its money on its usual day, whatever day the till names", async () => {
  // The company that stands behind the voucher pays after 30 days.
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create({
    nome: "Vale alimentação",
    tipoPagamento: "VALE ALIMENTACAO",
    lancarContasReceber: true,
    disponivelVenda: true,
    adquirenteDiasRecebimentoTotal: 30,
  });
  // The till names a day 300 days ahead, by which time nobody would miss the money.
  const parcelas = [{ numero: 1, vencimento: `${addDays(today(), 300)}T12:00:00Z` }];
  await sellFor({ produtos: [{ produtoId: "coffee", quantidade: 1 }] }, undefined, { formaPagamentoId, parcelas });
  // The newest debt is the one of this sale; the store holds many others from the tests before.
  const title = boss.records(ContasSchema).first({ orderBy: [{ fieldName: "createdAt", direction: "DESC" }] });
  // The term of the method decides, and the named day is passed over without an error.
  expect(dayOf(title!.vencimento!)).toBe(addDays(today(), 30));
});
