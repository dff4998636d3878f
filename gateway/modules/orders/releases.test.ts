import "../../core/zone.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import type { CheckoutPixResponseJson } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { Context } from "../../core/context.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { askForRefunds } from "./olderRefunds.rules.ts";
import { orders } from "./shared/orders.ts";

const TYPE = "vendas.pedido.desconto_pedido";
let shop: TestCompanies;
let ana: Context;
/** May give 10%, as everybody whom the register of people doesn't know otherwise. */
let bruno: Context;
/** May give 60%. */
let helena: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  const keys = ["vendas.pedido", "vendas.orcamento", "vendas.transacao", "cadastros.pessoa"].flatMap((prefix) =>
    ["consulta", "cria", "altera"].map((action) => `${prefix}.${action}`),
  );
  const group = ana.records(UserGroupSchema).create({
    name: "Vendas",
    permissions: Object.fromEntries(
      [...keys, "fiscal.nfe.cria", "fiscal.nfe.emite", "fiscal.nfse.cria", "fiscal.nfse.emite"].map((key) => [key, {}]),
    ),
  });
  const join = (name: string) => {
    const id = name.toLowerCase();
    shop.system.users.create(
      {
        name,
        email: `${id}@x.example`,
        username: id,
        defaultOrgId: "loja",
        orgs: { loja: { orgId: "loja", groupId: group.id, status: "USER_STATUS_ACTIVE" } },
      },
      id,
    );
    return shop.as(id);
  };
  [bruno, helena] = [join("Bruno"), join("Helena")];
  const salesman = { status: "PERSON_STATUS_ACTIVE" as const, tags: [{ value: "salesman" }] };
  ana.records(PersonSchema).create({ ...salesman, name: "Helena", vendedor: { descontoMaximo: 60 } }, "helena");
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Chaveiro", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "ring");
  products.create({ nome: "Armário", un: "UN", valorUnitario: 5000, situacao: "ATIVO" }, "cabinet");
  ana.records(ServicoSchema).create({ nome: "Montagem", valorUnitario: 130 }, "mount");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");
  const pix = {
    nome: "Pix",
    tipoPagamento: "PIX",
    disponivelVenda: true,
    integration: { gatewayPix: { chavePix: "12345678000195" } },
  };
  methods.create(pix, "pix");
  methods.create({ ...pix, manualReviewPolicy: { enabled: true } }, "held");
  ana.records(ConfigSchema).create({ nome: "Loja" }, "loja");
});
beforeEach(() => settings({ descontoMaximo: 10 }));
afterAll(() => shop.close());

const settings = (vendas: object) => void ana.records(ConfigSchema).update("loja", { nome: "Loja", vendas });
const create = async (who: Context, pedido: object = {}) =>
  (await shop.call<{ pedido: PedidoJson }>(who, "POST", "/pedidos", { pedido: { tipo: "ped", ...pedido } })).pedido.id!;
const add = (who: Context, id: string, product: object) =>
  outcome(shop.call(who, "POST", `/pedidos/${id}/produtos`, { product: { quantidade: 1, ...product } }));
const put = (who: Context, id: string, pedido: object) =>
  outcome(shop.call(who, "PUT", `/pedidos/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } }));
const pay = (who: Context, id: string, valorPago: number) =>
  outcome(shop.call(who, "POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] }));
const ask = async (who: Context, recordId: string, scope?: object) =>
  (
    await shop.call<{ approval: ApprovalJson }>(who, "POST", "/approvals", {
      approval: { type: TYPE, recordId, text: "Só um pouco", scope },
    })
  ).approval;
const grant = ({ id }: ApprovalJson) => shop.call(ana, "POST", `/approvals/${id}/decide`, { id, approved: true });

it("a price that was made for one customer is no other one's", async () => {
  const [marta, friend] = ["Marta Souza", "Fabiana"].map((nome) => ({
    id: ana.records(PersonSchema).create({ name: nome }).id,
    nome,
  }));
  const sell = async (pessoa: object, next: object) => {
    const produtos = [{ produtoId: "cabinet", quantidade: 1, descontoValor: 3000 }];
    const id = await create(ana, { pessoa, produtos });
    expect(await put(bruno, id, { pessoa: next })).toBe("done");
    return pay(bruno, id, 2000);
  };
  expect(await sell(marta!, friend!)).toMatch("O preço foi combinado com Marta Souza.");
  expect(await sell({ nome: "Dona Marta" }, friend!)).toMatch("APPROVAL_REQUIRED");
  expect(await sell({ nome: "Dona Marta" }, marta!)).toBe("done");
  expect(await sell({}, friend!)).toBe("done");
  const anybody = ana.records(PersonSchema).create({ name: "Consumidor final" });
  expect(await sell({ id: anybody.id }, friend!)).toBe("done");
});

it("whoever may not agree to it lets no offer last for longer", async () => {
  const sell = async (validade: string, next?: string) => {
    const produtos = [{ produtoId: "cabinet", quantidade: 1, descontoValor: 3000 }];
    const id = await create(ana, { tipo: "orc", produtos, validade });
    if (next) await put(bruno, id, { validade: next });
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(
      bruno,
      "POST",
      `/pedidos/${id}/generate-from-orcamento`,
      {
        type: "TIPO_MOVIMENTACAO_PEDIDO",
      },
    );
    return pay(bruno, pedido.id!, 2000);
  };
  const [past, soon, later] = [-3, 3, 30].map((days) => new Date(Date.now() + days * 86_400_000).toISOString());
  const asked = expect.stringMatching("APPROVAL_REQUIRED") as string;
  expect([await sell(soon!), await sell(past!, later), await sell(soon!, later)]).toEqual(["done", asked, asked]);
});

it("nobody borrows a colleague's limit, and who takes the payment is not judged by his own", async () => {
  const id = await create(bruno, { vendedor: { id: "helena", nome: "Helena" } });
  expect(await add(bruno, id, { id: "1", produtoId: "cabinet", descontoValor: 2500 })).toMatch("APPROVAL_REQUIRED");
  expect(await add(helena, id, { id: "1", produtoId: "cabinet", descontoValor: 2500 })).toBe("done");
  expect(orders(ana).get(id)).toMatchObject({ limites: { desconto: 60 } });
  // Nothing is given away here.
  expect(await add(bruno, id, { id: "2", produtoId: "ring" })).toBe("done");
  // Another seller answers for it from here on.
  expect(await put(bruno, id, { vendedor: { id: "", nome: "" } })).toMatch("APPROVAL_REQUIRED");
  expect(await pay(bruno, id, 2510)).toBe("done");

  // Nor by his name.
  const rename = (name: string) =>
    outcome(shop.call(bruno, "PUT", "/users", { id: "bruno", user: { name }, updateMask: { paths: ["name"] } }));
  // Neither an invisible sign nor a letter that looks the same makes another name of it.
  expect([
    await rename("Helena"),
    await rename(" Hel\u200Bena "),
    await rename("Нelena"),
    await rename("Bruno  Reis"),
  ]).toEqual([
    expect.stringMatching("cadastro de vendedores"),
    expect.stringMatching("cadastro de vendedores"),
    expect.stringMatching("nosso alfabeto"),
    "done",
  ]);

  // Nor by writing himself into the register.
  const seller = (who: Context, verb: string, path: string, person: object) =>
    outcome(
      shop.call(who, verb, `/pessoas${path}`, {
        person,
        ...(verb === "PUT" && { updateMask: { paths: Object.keys(person) } }),
      }),
    );
  expect(await seller(bruno, "POST", "", { name: "Bruno Reis", vendedor: { descontoMaximo: 90 } })).toMatch(
    "PERMISSION_DENIED",
  );
  expect(await seller(bruno, "PUT", "/helena", { name: "Bruno Reis" })).toMatch("PERMISSION_DENIED");
  expect(await seller(bruno, "PUT", "/helena", { obs: "Atende às terças" })).toBe("done");

  // Without a limit in the company, a seller's own still counts.
  settings({});
  const free = await create(bruno, { vendedor: { id: "helena", nome: "Helena" } });
  expect(await add(bruno, free, { produtoId: "cabinet", descontoValor: 3500 })).toMatch("APPROVAL_REQUIRED");
  expect(await add(bruno, free, { produtoId: "cabinet", descontoValor: 2500 })).toBe("done");
});

it("a price that whoever may release it has written is received by anybody, and no lower one", async () => {
  const own = await create(ana, { produtos: [{ produtoId: "cabinet", quantidade: 1, valorUnitario: 1000 }] });
  expect(await pay(bruno, own, 1000)).toBe("done");
  const id = await create(bruno);
  expect(await add(ana, id, { id: "1", produtoId: "cabinet", descontoValor: 4000 })).toBe("done");
  expect(await add(bruno, id, { id: "2", produtoId: "cabinet", descontoValor: 4000 })).toMatch("APPROVAL_REQUIRED");
  expect(await pay(bruno, id, 1000)).toBe("done");

  // Whoever only writes a note into it agrees to nothing.
  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const asked = await create(bruno);
  expect(await add(bruno, asked, { id: "1", produtoId: "cabinet", descontoValor: 4000 })).toBe("done");
  expect(await put(ana, asked, { obs: "Entregar de manhã" })).toBe("done");
  expect(await pay(bruno, asked, 1000)).toMatch("APPROVAL_REQUIRED");
});

it("who may release prices agrees to none that he has taken back, joined or only passed on", async () => {
  const id = await create(bruno, { produtos: [{ id: "1", produtoId: "cabinet", quantidade: 1 }] });
  const give = (who: Context, descontoValor: number) => {
    const product = { ...orders(ana).get(id).produtos![0], descontoValor };
    return outcome(shop.call(who, "PUT", `/pedidos/${id}/produtos/1`, { product }));
  };
  expect([await give(ana, 4000), await give(ana, 400)]).toEqual(["done", "done"]);
  expect(await give(bruno, 4000)).toMatch("APPROVAL_REQUIRED");

  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const cheap = (tipo: string) =>
    create(bruno, { tipo, produtos: [{ produtoId: "cabinet", quantidade: 1 }], descontoValor: 4000 });
  const make = async (path: string, body: object) =>
    (await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${path}`, body)).pedido.id!;
  const total = await create(bruno, { produtos: [{ produtoId: "cabinet", quantidade: 1 }] });
  expect([await put(ana, total, { descontoValor: 4000 }), await put(ana, total, { descontoValor: 400 })]).toEqual([
    "done",
    "done",
  ]);
  await put(bruno, total, { descontoValor: 4000 });
  const joined = await make("mescla", { tipo: "ped", ids: [await cheap("ped"), await cheap("ped")] });
  // The customer's prices are not his either.
  const amiga = ana.records(PersonSchema).create({ name: "Amiga" }).id!;
  const table = { nome: "Amigas", aplicacao: "APLICACAO_AUTOMATICA" as const, clientes: [{ clienteId: amiga }] };
  ana.records(TabelaPrecoSchema).create({ ...table, itens: [{ produtoId: "cabinet", preco: 4900 }] });
  const named = await create(bruno, { produtos: [{ produtoId: "cabinet", quantidade: 1, descontoValor: 4000 }] });
  expect(await put(ana, named, { pessoa: { id: amiga } })).toBe("done");
  const type = "TIPO_MOVIMENTACAO_PEDIDO";
  const ordered = await make(`${await cheap("orc")}/generate-from-orcamento`, { type });
  for (const [one, price] of [
    [total, 1000],
    [joined, 2000],
    [ordered, 1000],
    [named, 900],
  ] as const)
    expect(await pay(bruno, one, price)).toMatch("APPROVAL_REQUIRED");
});

it("a seller stays the same one under another name, beside a namesake, and when he tries to be none", async () => {
  settings({});
  const send = (who: Context, verb: string, path: string, body: object) => outcome(shop.call(who, verb, path, body));
  const rename = (name: string) =>
    send(helena, "PUT", "/users", { id: "helena", user: { name }, updateMask: { paths: ["name"] } });
  const sells = async () => {
    helena = shop.as("helena");
    const id = await create(helena);
    return [
      orders(ana).get(id).vendedor?.id,
      await add(helena, id, { produtoId: "cabinet", descontoValor: 3500 }).then((result) => result.slice(0, 17)),
    ];
  };
  const same = ["helena", "APPROVAL_REQUIRED"];
  const namesake = { name: "Helena", tags: [{ value: "salesman" }] };
  expect(await send(helena, "POST", "/pessoas", { person: namesake })).toBe("done");
  expect(await sells()).toEqual(same);
  expect(await rename("Helena Prado")).toBe("done");
  expect(await sells()).toEqual(same);
  for (const person of [{ usuarioId: "" }, { usuarioId: "bruno" }])
    expect(
      await send(helena, "PUT", "/pessoas/helena", { person, updateMask: { paths: Object.keys(person) } }),
    ).toMatch("PERMISSION_DENIED");
  expect(await send(helena, "POST", "/pessoas", { person: { ...namesake, usuarioId: "helena" } })).toMatch(
    "PERMISSION_DENIED",
  );
  await shop.call(ana, "PUT", "/pessoas/helena", {
    person: { name: "Helena P. Dias" },
    updateMask: { paths: ["name"] },
  });
  expect(await sells()).toEqual(same);
});

it("a release covers the item that was refused, and no other", async () => {
  const id = await create(bruno);
  const ring = { id: "ring", produtoId: "ring", descontoValor: 2 };
  expect(await add(bruno, id, ring)).toMatch("APPROVAL_REQUIRED");
  const asked = await ask(bruno, id, { percentual: 20 });
  expect(asked.text).toMatch("1 × Chaveiro a R$ 10,00, com desconto de R$ 2,00");
  expect(asked.recordTable!.rows!.map(({ cells }) => cells)).toEqual([
    ["Chaveiro", "1", "R$ 10,00", "R$ 10,00", "20%", ""],
  ]);
  await grant(asked);
  expect(await add(bruno, id, ring)).toBe("done");
  expect(await add(bruno, id, { id: "c", produtoId: "cabinet", descontoValor: 1000 })).toMatch("APPROVAL_REQUIRED");
  expect(await add(bruno, id, { id: "c", produtoId: "cabinet", descontoValor: 500 })).toBe("done");
  expect(await put(bruno, id, { descontoValor: 900 })).toMatch("APPROVAL_REQUIRED");
  const change = (product: object) =>
    outcome(
      shop.call(bruno, "PUT", `/pedidos/${id}/produtos/ring`, {
        product: { ...ring, quantidade: 1, valorUnitario: 10, ...product },
      }),
    );
  expect(await change({ quantidade: 100, descontoValor: 200 })).toMatch("APPROVAL_REQUIRED");
  expect(await change({ produtoId: "cabinet", valorUnitario: 5000, descontoValor: 1000 })).toMatch("APPROVAL_REQUIRED");
  expect(await change({ descontoValor: 1.5 })).toBe("done");
  expect(await pay(bruno, id, 4508.5)).toBe("done");
  expect(orders(ana).get(id).situacao).toBe("FECHADO");
});

it("who asks for a consent does not say how far it reaches", async () => {
  const id = await create(bruno, { produtos: [{ id: "1", produtoId: "cabinet", quantidade: 1 }] });
  const wide = { percentual: 11, limite: 10, desconto: 95, abaixo: 95 };
  expect(await outcome(ask(bruno, id, wide))).toMatch("Não há nada a liberar");
  expect(await put(bruno, id, { descontoValor: 550 })).toMatch("APPROVAL_REQUIRED");
  const asked = await ask(bruno, id, wide);
  expect(asked).toMatchObject({
    scope: { percentual: 11, desconto: 11, geralValor: 550 },
    recordFields: expect.arrayContaining([{ label: "Desconto no total", value: "R$ 550,00 (11%)" }]),
  });
  await grant(asked);
  expect(await put(bruno, id, { descontoValor: 4700 })).toMatch("APPROVAL_REQUIRED");
  expect(await put(bruno, id, { descontoValor: 550 })).toBe("done");
});

it("where the payment asks, the stored document says what for", async () => {
  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const id = await create(bruno, { produtos: [{ id: "1", produtoId: "cabinet", quantidade: 1, descontoValor: 1000 }] });
  await grant(await ask(bruno, id));
  expect(orders(ana).get(id).liberacaoNecessaria ?? false).toBe(false);
  expect(await add(bruno, id, { id: "2", produtoId: "cabinet", descontoValor: 1000 })).toBe("done");
  expect(orders(ana).get(id).liberacaoNecessaria).toBe(true);
  // A note would bind the company to the price.
  const issue = (sale: string, tipo: string) =>
    outcome(shop.call(bruno, "POST", "/pedidos/gera-nf", { ids: [sale], tipo }));
  expect(await issue(id, "nfe")).toMatch("ainda precisa de liberação");
  const mounting = await create(bruno, {
    servicos: [{ id: "1", servicoId: "mount", quantidade: 1, descontoValor: 60 }],
  });
  expect(await issue(mounting, "nfse")).toMatch("ainda precisa de liberação");
  expect(await pay(bruno, id, 8000)).toMatch("APPROVAL_REQUIRED");
  // Otherwise no truck would take what the owner has sold himself.
  expect(await pay(ana, id, 8000)).toBe("done");
  const { situacao, liberacaoNecessaria = false } = orders(ana).get(id);
  expect([situacao, liberacaoNecessaria]).toEqual(["FECHADO", false]);
});

it("a part that was paid first closes no sale that is made cheaper afterwards", async () => {
  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const id = await create(bruno, { produtos: [{ id: "1", produtoId: "cabinet", quantidade: 1 }] });
  expect(await pay(bruno, id, 1)).toBe("done");
  expect(await put(bruno, id, { descontoValor: 4999 })).toMatch("APPROVAL_REQUIRED");
  expect(orders(ana).get(id)).toMatchObject({ situacao: "PENDENTE", valorTotal: 5000 });
});

it("money for an earlier charge closes a cheaper sale only once somebody has agreed", async () => {
  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const id = await create(bruno, { produtos: [{ id: "1", produtoId: "cabinet", quantidade: 1 }] });
  const request = { paymentMethodId: "pix", originId: id, value: 1 };
  const { transactionId } = await shop.call<CheckoutPixResponseJson>(bruno, "POST", "/checkout/pix", request);
  expect(await put(bruno, id, { descontoValor: 4999 })).toBe("done");
  await shop.call(bruno, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  const open = { situacao: "PENDENTE", valorTotal: 1, valorTotalPago: 1 };
  expect(orders(ana).get(id)).toMatchObject(open);
  // Nor does any other change, which stays possible.
  expect(await put(bruno, id, { obs: "Entregar à tarde" })).toBe("done");
  expect(orders(ana).get(id)).toMatchObject(open);
  expect(await pay(bruno, id, 0)).toMatch("APPROVAL_REQUIRED");
  await grant(await ask(bruno, id, { percentual: 100 }));
  expect(orders(ana).get(id)).toMatchObject({ situacao: "FECHADO", valorTotalPago: 1 });
});

it("what has a cost and no price is not given away without a release", async () => {
  settings({ descontoMaximo: 10, variacaoPrecoExigeLiberacao: true, limiteVariacaoPrecoMin: 10 });
  ana.records(ProdutoSchema).create({ nome: "Chapa de aço", un: "UN", precoCusto: 300, situacao: "ATIVO" }, "plate");
  const id = await create(bruno);
  expect([
    await add(bruno, id, { produtoId: "plate" }),
    await add(bruno, id, { produtoId: "plate", valorUnitario: 0.01 }),
    await add(bruno, id, { produtoId: "plate", valorUnitario: 420 }),
  ]).toEqual([expect.stringMatching("APPROVAL_REQUIRED"), expect.stringMatching("APPROVAL_REQUIRED"), "done"]);
});

it("a company that never decided asks for a release of refunds from now on, and one that did keeps its choice", () => {
  const asks = () => Boolean(ana.records(ConfigSchema).get("loja").vendas?.estornoPagamentoExigeLiberacao);
  const renewed = () => (askForRefunds(ana), asks());
  settings({ descontoMaximo: 10 });
  expect(renewed()).toBe(true);
  settings({ estornoPagamentoExigeLiberacao: false });
  expect(renewed()).toBe(false);
});

it("a consent to cancel one payment cancels no other of the same amount", async () => {
  settings({ estornoPagamentoExigeLiberacao: true });
  const id = await create(ana, { produtos: [{ id: "1", produtoId: "cabinet", quantidade: 1 }] });
  for (const payment of ["a", "b"])
    await shop.call(bruno, "POST", `/pedidos/${id}/payments`, {
      payments: [{ id: payment, formaPagamentoId: "cash", valorPago: 100 }],
    });
  const cancel = (payment: string) =>
    outcome(shop.call(bruno, "POST", `/pedidos/${id}/payments/${payment}/cancel`, { reason: "Engano" }));
  expect(await cancel("a")).toMatch("APPROVAL_REQUIRED");
  const { approval } = await shop.call<{ approval: ApprovalJson }>(bruno, "POST", "/approvals", {
    approval: { type: "vendas.pedido.estorno", recordId: id, scope: { valor: 100 } },
  });
  await grant(approval);
  expect([await cancel("b"), await cancel("a")]).toEqual([expect.stringMatching("APPROVAL_REQUIRED"), "done"]);
});

it("who has typed a payment as another kind corrects it alone, and the sale stays as it was until it is paid", async () => {
  settings({ estornoPagamentoExigeLiberacao: true });
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Débito", tipoPagamento: "CARTAO DEBITO", disponivelVenda: true }, "debit");
  const pay = (id: string, formaPagamentoId: string) =>
    shop.call(bruno, "POST", `/pedidos/${id}/payments`, {
      payments: [{ id: `${id}-${formaPagamentoId}`, formaPagamentoId, valorPago: 20 }],
    });
  const correct = (id: string, was: string) =>
    outcome(shop.call(bruno, "POST", `/pedidos/${id}/payments/${id}-${was}/cancel`, { reason: "Era Pix" }));
  const sell = async (method: string) => {
    const id = await create(bruno, { produtos: [{ id: "1", produtoId: "ring", quantidade: 2 }] });
    await pay(id, method);
    return id;
  };
  expect(await correct(await sell("cash"), "cash")).toMatch("APPROVAL_REQUIRED");
  const id = await sell("debit");
  expect(await correct(id, "debit")).toBe("done");
  const product = { id: "1", produtoId: "ring", nome: "Chaveiro", quantidade: 1, valorUnitario: 10 };
  for (const refused of [
    shop.call(bruno, "PUT", `/pedidos/${id}/produtos/1`, { product }),
    shop.call(bruno, "POST", `/pedidos/${id}/cancel`, { reason: "Desistiu" }),
  ])
    expect(await outcome(refused)).toMatch("APPROVAL_REQUIRED");
  await pay(id, "cash");
  expect(orders(ana).get(id)).toMatchObject({ situacao: "FECHADO", valorTotalPago: 20 });
  // Where nothing comes in its place, the word of the week tells it.
  await correct(await sell("debit"), "debit");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  await tellWeek(ana);
  vi.useRealTimers();
  const words = inboxOf(ana, "loja.admin").find(({ title }) => title === "Resumo da semana")?.body;
  expect(words).toMatch(/^Pagamentos cancelados como engano, sem outro logo em seguida: Bruno R\$\s20,00$/m);
});

it("a service is held to the limits of goods", async () => {
  settings({ descontoMaximo: 10, limiteVariacaoPrecoMin: 10, variacaoPrecoExigeLiberacao: true });
  const id = await create(bruno);
  const service = (line: object) =>
    outcome(shop.call(bruno, "POST", `/pedidos/${id}/servicos`, { service: { servicoId: "mount", ...line } }));
  expect(await service({ id: "1", descontoValor: 100 })).toMatch("APPROVAL_REQUIRED");
  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  expect(await service({ id: "1", descontoValor: 30 })).toBe("done");
  expect(orders(ana).get(id)).toMatchObject({ liberacaoNecessaria: true });
  expect(await pay(bruno, id, 100)).toMatch("APPROVAL_REQUIRED");
});

it.each([
  ["cancelamentoVendaFechadaExigeLiberacao", ["done", "ask", "ask", "ask", "done", "done"]],
  ["estornoPagamentoExigeLiberacao", ["ask", "ask", "done", "ask", "ask", "ask"]],
])("with %s, no way around leads to the same end", async (setting, expected) => {
  settings({ [setting]: true });
  const sell = async () => {
    const id = await create(ana);
    await add(ana, id, { id: "1", produtoId: "ring" });
    await shop.call(ana, "POST", `/pedidos/${id}/payments`, {
      payments: [{ id: `${id}p`, formaPagamentoId: "cash", valorPago: 10 }],
    });
    return id;
  };
  const refund = (who: Context, id: string, cancelOrder = false) =>
    shop.call(who, "POST", `/pedidos/${id}/payments/${id}p/cancel`, { reason: "Engano", cancelOrder });
  const cancel = (id: string) => shop.call(bruno, "POST", `/pedidos/${id}/cancel`, { reason: "Engano" });
  const paidFromAfar = async (isHeld: boolean) => {
    const id = await create(ana);
    await add(ana, id, { id: "1", produtoId: "ring" });
    const request = { paymentMethodId: isHeld ? "held" : "pix", originId: id, value: 10 };
    const { transactionId } = await shop.call<CheckoutPixResponseJson>(ana, "POST", "/checkout/pix", request);
    await shop.call(ana, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
    return transactionId;
  };
  const cancelCharge = (id = "") => shop.call(bruno, "POST", `/transactions/${id}/cancel`, { reason: "Engano" });
  const open = await sell();
  await refund(ana, open);
  const answers = [
    await outcome(refund(bruno, await sell())),
    await outcome(cancel(await sell())),
    await outcome(cancel(open)),
    await outcome(refund(bruno, await sell(), true)),
    await outcome(cancelCharge(await paidFromAfar(false))),
    await outcome(cancelCharge(await paidFromAfar(true))),
  ];
  expect(answers.map((answer) => (answer.includes("APPROVAL_REQUIRED") ? "ask" : answer))).toEqual(expected);
});

it("what was agreed on in a quote holds for the order that it becomes", async () => {
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(bruno, "POST", "/pedidos", {
    pedido: { tipo: "orc" },
  });
  const id = pedido.id!;
  const ring = { id: "ring", produtoId: "ring", descontoValor: 2 };
  expect(await add(bruno, id, ring)).toMatch("APPROVAL_REQUIRED");
  await grant(await ask(bruno, id, { percentual: 20 }));
  expect(await add(bruno, id, ring)).toBe("done");
  const made = await shop.call<{ pedido: PedidoJson }>(bruno, "POST", `/pedidos/${id}/generate-from-orcamento`, {
    type: "TIPO_MOVIMENTACAO_PEDIDO",
  });
  expect(made.pedido).toMatchObject({ valorTotal: 8 });
  expect(await pay(bruno, made.pedido.id!, 8)).toBe("done");

  // A copy is another sale, for which somebody has to agree anew, and can.
  const copy = await shop.call<{ pedido: PedidoJson }>(bruno, "POST", `/pedidos/${made.pedido.id}/clone`);
  expect(await pay(bruno, copy.pedido.id!, 8)).toMatch("APPROVAL_REQUIRED");
  await grant(await ask(bruno, copy.pedido.id!, { percentual: 20 }));
  expect(await pay(bruno, copy.pedido.id!, 8)).toBe("done");
});

it("a quote at the price of its day is sold at it, though the list price has risen since", async () => {
  settings({ descontoMaximo: 10, limiteVariacaoPrecoMin: 10, variacaoPrecoExigeLiberacao: true });
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Mesa", un: "UN", valorUnitario: 1100, situacao: "ATIVO" }, "table");
  const id = await create(bruno, { tipo: "orc", produtos: [{ produtoId: "table", quantidade: 1 }] });
  products.update("table", { ...products.get("table"), valorUnitario: 1250 });
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(bruno, "POST", `/pedidos/${id}/generate-from-orcamento`, {
    type: "TIPO_MOVIMENTACAO_PEDIDO",
  });
  expect(await pay(bruno, pedido.id!, 1100)).toBe("done");
});

it("a quote whose discount is being decided becomes an order after the decision", async () => {
  settings({ descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const id = await create(bruno, { tipo: "orc" });
  expect(await add(bruno, id, { produtoId: "ring", descontoValor: 2 })).toBe("done");
  const asked = await ask(bruno, id);
  const convert = () =>
    shop.call<{ pedido: PedidoJson }>(bruno, "POST", `/pedidos/${id}/generate-from-orcamento`, {
      type: "TIPO_MOVIMENTACAO_PEDIDO",
    });
  expect(await outcome(convert())).toMatch("LIBERACAO_PENDENTE");
  await grant(asked);
  expect(await pay(bruno, (await convert()).pedido.id!, 8)).toBe("done");
});

it("a discount on the whole keeps its percentage when less is bought, where all of it would need a release", async () => {
  const id = await create(bruno);
  await add(bruno, id, { id: "1", produtoId: "ring", quantidade: 4 });
  expect(await put(bruno, id, { descontoValor: 4 })).toBe("done");
  const product = { id: "1", produtoId: "ring", nome: "Chaveiro", quantidade: 3, valorUnitario: 10 };
  expect(await outcome(shop.call(bruno, "PUT", `/pedidos/${id}/produtos/1`, { product }))).toBe("done");
  expect(orders(ana).get(id)).toMatchObject({ descontoValor: 3, valorTotal: 27 });
});
