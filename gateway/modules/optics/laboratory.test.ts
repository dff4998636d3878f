/*
 * Drives orders with glasses or contact lenses through the routes of a whole test shop, from the
 * sale and its prescription over the laboratory stages to payment, print, return and merge. One
 * shop is made before the tests and closed after them, so records, inboxes and pipelines pile up
 * from test to test, and whoever changes a pipeline puts it back. The small helpers send requests
 * as a given user and hand back the order, and the expectations then look at the order, its
 * events, the inbox, the mails or the printed paper. Rejected requests go through outcome(), which
 * gives their message as a text to match. The later tests about unsold goods each make a seller of
 * their own, because the notices are told apart by the name that begins their title.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { OticaJson } from "#schema/pedido/optics_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { defaultPipelines } from "../orders/shared/defaultPipelines.ts";

let shop: TestCompanies;
/**
 * Awaited before messages are counted, since the rules of a stage may still be at work when the
 * move itself has been answered.
 */
let stagesAtRest: () => Promise<void>;
let ana: Context;
/** Sells, and has nothing to do with prescriptions. */
let seller: Context;

// The order matters: the group has to exist before the user who refers to its id, and the user
// before shop.as() can act for him. The payment method gets the fixed id "cash", which the
// payments below refer to.
beforeAll(async () => {
  shop = await makeWholeCompanies([
    { id: "otica", name: "Ótica" },
    { id: "nova", name: "Ótica Nova", ramoAtividade: "Ótica" },
  ]);
  ({ stagesAtRest } = await import("../orders/stages.rules.ts"));
  ana = shop.as("otica.admin");
  // Gives three keys under vendas.pedido and nothing that concerns prescriptions. The refusals and
  // the hidden prescription further down rest on that gap, so a wider group here would take the
  // sense out of them.
  const permissions = Object.fromEntries(
    ["consulta", "cria", "altera"].map((action) => [`vendas.pedido.${action}`, {}]),
  );
  const group = ana.records(UserGroupSchema).create({ name: "Vendas", permissions });
  shop.system.users.create(
    {
      name: "Bruno",
      email: "b@x.example",
      username: "bruno",
      defaultOrgId: "otica",
      orgs: { otica: { orgId: "otica", groupId: group.id, status: "USER_STATUS_ACTIVE" } },
    },
    "bruno",
  );
  seller = shop.as("bruno");
  // The line that sale() writes has a name and a price but no produtoId, so this setting has to be
  // in place before the first sale.
  ana.records(ConfigSchema).create({ nome: "Ótica", vendas: { permiteProdutoAvulso: true } }, "otica");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  for (const pipeline of defaultPipelines) ana.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
});
afterAll(() => shop.close());

/**
 * Shared by nearly all sales here, so tests spread it into a new object and don't change it. The
 * rework "r" points to pair "a" through parId and has no resolvidaEm, which means it is still
 * open; tests that would be disturbed by it pass an empty ocorrencias. The doctor, the laboratory
 * and the measured power are also the words that other tests search for in exports, copies and
 * papers.
 */
const glasses: OticaJson = {
  receita: { tipo: "OCULOS", medicoNome: "Dra. Inês" },
  od: { esferico: -1.25 },
  pares: [{ id: "a", uso: "LONGE", lenteDescricao: "CR-39", laboratorio: { pessoaNome: "Lab Sul", numeroOs: "7" } }],
  ocorrencias: [{ id: "r", parId: "a", descricao: "OD medido −1,38" }],
};
/**
 * Unwraps the pedido of an answer, so it fits just the routes that answer with one. The others,
 * such as the stages, the list and the print, are called through shop.call directly.
 */
const call = async (who: Context, verb: "GET" | "POST" | "PUT", path: string, body?: object) =>
  (await shop.call<{ pedido: PedidoJson }>(who, verb, `/pedidos${path}`, body)).pedido;
/**
 * Writes an unpaid sale of one line at 480, the amount that later payments and remainders are
 * reckoned from: 300 paid leaves 180.
 */
const sale = async (otica: OticaJson = glasses) => {
  const { id = "" } = await call(ana, "POST", "", {
    pedido: { tipo: "ped", otica, produtos: [{ id: "p", nome: "Óculos", quantidade: 1, valorUnitario: 480 }] },
  });
  return id;
};
const read = (id: string, who = ana) => call(who, "GET", `/${id}`);
/**
 * Saves no more than the named parts. A part is a path below otica, and an entry of a list is
 * addressed by its id, so "pares.a.conferencia" becomes "otica.pares.a.conferencia". What the body
 * holds outside these paths is not written, and a path without a value in the body removes what
 * stood there.
 */
const save = (id: string, otica: OticaJson, ...parts: string[]) =>
  call(ana, "PUT", `/${id}`, { id, pedido: { otica }, updateMask: { paths: parts.map((part) => `otica.${part}`) } });
/**
 * Moves as the administrator and returns the answer as it came. Tests in which a seller has to be
 * the one who moves the order write the request out themselves.
 */
const move = (id: string, code: string) =>
  shop.call<PedidoJson>(ana, "POST", `/pedidos/${id}/acompanhamento`, { code });

// Two people work on the same order with their own view of it, and neither save may undo the
// other.
it("the shop and the workshop both keep what they wrote", async () => {
  const id = await sale();
  await save(
    id,
    { pares: [{ id: "a", conferencia: { od: { esferico: -1.25 }, conferidoPor: "Davi" } }] },
    "pares.a.conferencia.od",
    "pares.a.conferencia.conferidoPor",
  );
  // The pair in this body is bare, as in a form that was opened before the workshop wrote. Since
  // the path names the visual acuity alone, the lens, the order number and the check of pair "a"
  // have to survive.
  await save(
    id,
    { acuidadeVisual: { sc: { olhoDireito: { longe: "20/30" } } }, pares: [{ id: "a" }] },
    "acuidadeVisual.sc.olhoDireito.longe",
  );
  const { otica } = await read(id);
  expect(otica).toMatchObject({ od: { esferico: -1.25 }, acuidadeVisual: { sc: { olhoDireito: { longe: "20/30" } } } });
  expect(otica!.pares).toMatchObject([
    { lenteDescricao: "CR-39", laboratorio: { numeroOs: "7" }, conferencia: { conferidoPor: "Davi" } },
  ]);
  // The path names the pair and the body has none, so the pair is taken away. A later save into it
  // must be refused with a message, because writing it would bring back a pair with one field and
  // no lens.
  await save(id, {}, "pares.a");
  expect(
    await outcome(
      save(id, { pares: [{ id: "a", conferencia: { montadoPor: "Davi" } }] }, "pares.a.conferencia.montadoPor"),
    ),
  ).toMatch("Outra pessoa retirou");
});

it("a prescription is answered with the opened sale, to who may read it, and nowhere else", async () => {
  const id = await sale();
  const { pedidoList } = await shop.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/pedidos/list", { ids: [id] });
  // Compared as a whole with toEqual, so one more field with a value, such as the doctor, a power
  // or the lens, makes the test fail. Lists get what a board or an overview needs: the kind of
  // prescription, the laboratory and the rework without its description.
  const summary = {
    receita: { tipo: "OCULOS" },
    pares: [{ id: "a", laboratorio: { pessoaNome: "Lab Sul", numeroOs: "7" }, conferencia: {} }],
    ocorrencias: [{ id: "r", parId: "a" }],
  };
  expect(pedidoList[0].otica).toEqual(summary);
  const { export: file } = await shop.call<{ export: { fileContent: string } }>(ana, "POST", "/pedidos/export", {
    type: "ped",
    format: "EXPORT_FORMAT_JSON",
  });
  const text = Buffer.from(file.fileContent, "base64").toString();
  // The product's name proves that the sale is in the file. Without this check an empty export
  // would pass the next line too.
  expect(text).toMatch("Óculos");
  expect(text).not.toMatch("Inês");
  expect((await read(id, seller)).otica).toBeUndefined();
  // What he was not shown, his save leaves alone.
  await call(seller, "PUT", `/${id}`, { id, pedido: { obs: "Busca sábado" } });
  expect(await read(id)).toMatchObject({ obs: "Busca sábado", otica: { od: { esferico: -1.25 } } });
  // Naming the prescription in the mask is refused outright, unlike the save above, which didn't
  // mention it and went through.
  expect(
    await outcome(call(seller, "PUT", `/${id}`, { id, pedido: { otica: {} }, updateMask: { paths: ["otica.od"] } })),
  ).toMatch(/permiss/i);
});

// Two debts hold the glasses back in turn: first the rest of the sale itself, then a rework
// charged in an order of its own.
it("glasses leave once they are paid, also as a card of the board, and have no rework left", async () => {
  const id = await sale();
  expect((await read(id)).acompanhamento!.id).toBe("ped-novo");
  await move(id, "NO_LABORATORIO");
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, {
    payments: [{ id: "1", formaPagamentoId: "cash", valorPago: 300 }],
  });
  // 480 sold less 300 paid leaves 180, and the refusal has to name this amount.
  expect(await outcome(move(id, "ENTREGUE"))).toMatch("Falta receber R$ 180,00 do cliente.");
  await move(id, "PRONTO_RETIRADA");
  // Nobody closed the rework by hand: reaching PRONTO_RETIRADA is what gives it its resolvidaEm.
  expect((await read(id)).otica!.ocorrencias![0].resolvidaEm).toBeTruthy();
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, {
    payments: [{ id: "2", formaPagamentoId: "cash", valorPago: 180 }],
  });
  await move(id, "ENTREGUE");
  expect((await read(id)).acompanhamento).toMatchObject({ id: "lab-entregue", code: "ENTREGUE" });

  // A rework that the customer was to pay: its order begins without any goods.
  await move(id, "NO_LABORATORIO");
  // The charge is tied to the rework through origem and origemId, where "r" is the id of the entry
  // in ocorrencias and not that of the order. As it has no lines yet, nothing is owed on it, and
  // still it has to block the delivery: a total of zero must not pass for paid.
  const charge = { tipo: "ped", origem: "OTICA_RETRABALHO", origemId: "r" };
  const { id: chargeId = "" } = await call(ana, "POST", "", { pedido: charge });
  expect(await outcome(move(id, "ENTREGUE"))).toMatch(/cobra o retrabalho, e ainda está sem valor/);
  const product = { nome: "Lente", quantidade: 1, valorUnitario: 90 };
  // The productId "new" adds a line; an existing line would be addressed by its own id.
  await call(ana, "POST", `/${chargeId}/produtos`, { productId: "new", product });
  // The dot after R$ takes any single character, so the match doesn't depend on which kind of
  // space the currency format puts there.
  expect(await outcome(move(id, "ENTREGUE"))).toMatch(/Falta receber R\$.90,00 do cliente pelo retrabalho/);
  await call(ana, "POST", `/${chargeId}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 90 }] });
  await move(id, "ENTREGUE");
});

// The address is in the contacts of the person's record, while the person in the order is given
// without one. The sale is paid in full before the day is promised.
it("whoever has paid for his glasses hears of no other address when their day is promised", async () => {
  const email = "dora@x.example";
  const { id: buyer, name: nome } = ana.records(PersonSchema).create({ name: "Dora", contacts: [{ id: "1", email }] });
  const produtos = [{ id: "p", nome: "Óculos", quantidade: 1, valorUnitario: 480 }];
  const pessoa = { id: buyer, nome, endEndereco: "Rua D" };
  const { id } = await call(ana, "POST", "", { pedido: { tipo: "ped", otica: glasses, pessoa, produtos } });
  const payments = [{ id: "1", formaPagamentoId: "cash", valorPago: 480 }];
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, { payments });
  const previsaoEntrega = new Date(Date.now() + 7 * 86_400_000).toISOString();
  const promised = { pedido: { previsaoEntrega }, updateMask: { paths: ["previsaoEntrega"] } };
  // Reading the promised day back shows that the save took effect, so the empty list of mails
  // below can't come from a request that did nothing.
  expect((await call(ana, "PUT", `/${id}`, promised)).previsaoEntrega).toBe(previsaoEntrega);
  expect(mailsTo(shop.store, email)).toEqual([]);
});

it("a prescription that is corrected too late is told, and the lenses have to be checked again", async () => {
  const id = await sale({ ...glasses, od: { esferico: -1.25 }, oe: { esferico: -1 }, ocorrencias: [] });
  // Gives the two things that a correction may change: how many events tell of it, and whether the
  // check of the pair still stands.
  const state = async () => {
    const { events = [], otica } = await read(id);
    const told = events.filter(({ description }) => description?.startsWith("A receita ou a lente mudou"));
    return [told.length, Boolean(otica!.pares![0].conferencia?.conferidoEm)];
  };
  // Before assembly the power can be corrected from −1.25 to −1.5 without an event, as the first
  // expectation of zero shows.
  await save(id, { od: { esferico: -1.5 } }, "od.esferico");
  await move(id, "MONTAGEM");
  const conferencia = { od: { esferico: -1.5 }, oe: { esferico: -1 }, conferidoEm: "2026-12-05T12:00:00Z" };
  await save(id, { pares: [{ id: "a", conferencia }] }, "pares.a.conferencia");
  // Another doctor's name changes nothing about the lenses, so the check that was just saved stays
  // and no event is written.
  await save(id, { receita: { medicoNome: "Dra. Inês Luz" } }, "receita.medicoNome");
  expect(await state()).toEqual([0, true]);
  // From −1.5 to +1.5 the number is the same and only the sign differs, which is another lens. One
  // event appears, and conferidoEm is emptied, so that the lenses can't pass on a check against
  // the old power.
  await save(id, { od: { esferico: 1.5 } }, "od.esferico");
  expect(await state()).toEqual([1, false]);
});

it("a frame that is sold in place of another one stands in its pair, and the laboratory hears of it", async () => {
  // The three records differ in name and ncm alone. The first two serve as frames and the third as
  // the lens, so the new frame has to be recognised by its product data.
  const [first, second, lens] = ["90031100", "90031910", "90015000"].map(
    (ncm) => ana.records(ProdutoSchema).create({ nome: `Peça ${ncm}`, valorUnitario: 300, ncm, situacao: "ATIVO" }).id!,
  );
  // The id of each line equals its product's id, which is why the frame's line can be deleted
  // below by the id of the product.
  const { id = "" } = await call(ana, "POST", "", {
    pedido: {
      tipo: "ped",
      otica: { ...glasses, pares: [{ id: "a", uso: "LONGE", lenteProdutoId: lens, armacaoProdutoId: first }] },
      produtos: [first, lens].map((produtoId) => ({ id: produtoId, produtoId, quantidade: 1 })),
    },
  });
  await move(id, "NO_LABORATORIO");
  // The frame is exchanged in two requests, first out and then in, and the pair is not saved in
  // between. It has to follow the lines by itself, keep its lens, and leave one event, not one for
  // each request.
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/${first}`);
  await call(ana, "POST", `/${id}/produtos`, { productId: "new", product: { produtoId: second, quantidade: 1 } });
  const { otica, events = [] } = await read(id);
  expect(otica!.pares).toMatchObject([{ lenteProdutoId: lens, armacaoProdutoId: second }]);
  expect(events.filter(({ description }) => description?.startsWith("A armação mudou"))).toHaveLength(1);
});

it("of two pairs, the one whose lens was exchanged gets the new one, also if both had the same", async () => {
  const [simple, dear] = [240, 900].map(
    (valorUnitario) =>
      ana
        .records(ProdutoSchema)
        .create({ nome: `Lente de ${valorUnitario}`, valorUnitario, ncm: "90015000", situacao: "ATIVO" }).id!,
  );
  // Both pairs begin with the same lens, so the old product alone doesn't tell which pair a
  // changed line belongs to.
  const pares = ["a", "b"].map((id) => ({ id, uso: "LONGE", lenteProdutoId: simple }));
  // What else was sold, such as a lens for the other eye, is not taken for the new one.
  const other = ana.records(ProdutoSchema).create({ nome: "Lente OE", ncm: "90015000", situacao: "ATIVO" }).id!;
  const produtos = [
    { id: "0", produtoId: other, quantidade: 1, valorUnitario: 90 },
    ...["1", "2"].map((id) => ({ id, produtoId: simple, quantidade: 1 })),
  ];
  const { id = "" } = await call(ana, "POST", "", { pedido: { tipo: "ped", otica: { ...glasses, pares }, produtos } });
  // Puts the dearer lens into one line and gives back the lenses of the pairs in their order. The
  // first exchange may change one pair, though both match: [dear, simple]. The second finds the
  // remaining one: [dear, dear]. The line "0", which has the same ncm as the lenses, must not show
  // up in either.
  const lensesWith = async (line: string) => {
    const product = { id: line, produtoId: dear, quantidade: 1 };
    await call(ana, "PUT", `/${id}/produtos/${line}`, { product });
    return (await read(id)).otica!.pares!.map(({ lenteProdutoId }) => lenteProdutoId);
  };
  expect(await lensesWith("1")).toEqual([dear, simple]);
  expect(await lensesWith("2")).toEqual([dear, dear]);
});

it("who looks after glasses hears when their sale ends while they are being made", async () => {
  // Counts from the start of the shared inbox and not from the start of this test. A test placed
  // before this one that ends a sale in the laboratory would shift the numbers 1, 2 and 3 below.
  const told = () =>
    inboxOf(ana, ana.caller.user!.id!).filter(({ title = "" }) => title.includes("acabou com os óculos")).length;
  const [cancelled, deleted, waiting] = [await sale(), await sale(), await sale()];
  for (const id of [cancelled, deleted]) await move(id, "NO_LABORATORIO");
  await shop.call(ana, "POST", `/pedidos/${cancelled}/cancel`, { reason: "Cliente desistiu" });
  expect(told()).toBe(1);
  await shop.call(ana, "DELETE", `/pedidos/${deleted}`);
  // This sale was not moved to the laboratory, so cancelling it adds nothing: the count is 2 from
  // the cancelled and the deleted one.
  await shop.call(ana, "POST", `/pedidos/${waiting}/cancel`, { reason: "Cliente desistiu" });
  expect(told()).toBe(2);
  // Who has paid already gives the glasses back before they are made.
  const { id: lens = "" } = ana.records(ProdutoSchema).create({ nome: "Lente", valorUnitario: 180, situacao: "ATIVO" });
  const { id = "" } = await call(ana, "POST", "", {
    pedido: {
      tipo: "ped",
      otica: { ...glasses, pares: [{ id: "a", uso: "LONGE", lenteProdutoId: lens }] },
      produtos: [{ id: "l", produtoId: lens, quantidade: 1 }],
    },
  });
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago: 180 }],
  });
  await move(id, "NO_LABORATORIO");
  // A finished return of the one line that was sold counts as an end too and brings the count to
  // 3. The vendaItemId is the id of the line, "l", and not that of the product.
  const { devolucao } = await shop.call<{ devolucao: { id: string } }>(ana, "POST", "/devolucao/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "l", quantidade: 1 }],
  });
  await shop.call(ana, "POST", `/devolucao/${devolucao.id}/finaliza`, { devolverDinheiro: true });
  expect(told()).toBe(3);
  // Of a merged sale, those that it was made of go on.
  const parts = [await sale(), await sale({})];
  await move(parts[0]!, "NO_LABORATORIO");
  const merged = await call(ana, "POST", "/mescla", { tipo: "ped", ids: parts });
  await shop.call(ana, "POST", `/pedidos/${merged.id}/cancel`, { reason: "Engano" });
  expect([(await read(parts[0]!)).situacao, told()]).toEqual(["PENDENTE", 3]);
});

// Neither product has an ncm, so it is the pair that tells which of them is the lens and which the
// frame.
it("a lens that was cut for a customer isn't proposed for the stock when it comes back, and its frame is", async () => {
  const goods = (nome: string) => ana.records(ProdutoSchema).create({ nome, valorUnitario: 400, situacao: "ATIVO" });
  const [lens, frame] = [goods("Multifocal"), goods("Titan")].map(({ id }) => id!);
  const produtos = [lens, frame].map((produtoId) => ({ id: produtoId, produtoId, quantidade: 1 }));
  const otica = { ...glasses, pares: [{ id: "a", lenteProdutoId: lens, armacaoProdutoId: frame }] };
  const { id = "" } = await call(ana, "POST", "", { pedido: { tipo: "ped", otica, produtos } });
  await call(ana, "POST", `/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 800 }] });
  await move(id, "ENTREGUE");
  const itens = [lens, frame].map((vendaItemId) => ({ vendaItemId, quantidade: 1 }));
  const path = "/devolucao/gera-from-pedido";
  const { devolucao } = await shop.call<{ devolucao: DevolucaoJson }>(ana, "POST", path, { pedidoId: id, itens });
  // Follows the order of itens: the lens counts as one lost piece, the frame as none. A missing
  // quantidadePerdida is read as zero.
  expect(devolucao.produtos!.map(({ quantidadePerdida }) => quantidadePerdida ?? 0)).toEqual([1, 0]);

  // Of glasses that nobody has fetched it is in stock again, and somebody has to take it out.
  const { id: left = "" } = await call(ana, "POST", "", { pedido: { tipo: "ped", otica, produtos } });
  await move(left, "PRONTO_RETIRADA");
  await shop.call(ana, "POST", `/pedidos/${left}/cancel`, { reason: "Não buscou" });
  // The full stop right after the lens belongs to the check: were the frame listed behind it as a
  // piece to take out, the text would not match.
  expect(inboxOf(ana, "otica.admin").map(({ body }) => body)).toContainEqual(
    expect.stringContaining("já cortado para ele: Multifocal. Dê baixa."),
  );
});

it("glasses that are merged with another sale stay where they are, and the customer hears of it once", async () => {
  const pessoa = { id: "rita", nome: "Rita Prado", email: "rita@x.example" };
  const buy = async (otica?: OticaJson) => {
    const produtos = [{ nome: "Item", quantidade: 1, valorUnitario: 100 }];
    return (await call(ana, "POST", "", { pedido: { tipo: "ped", pessoa, otica, produtos } })).id!;
  };
  const ids = [await buy(), await buy(glasses)];
  await move(ids[1], "MONTAGEM");
  // Kept as it was, since the shop is shared. The changed pipeline is built from copies, so this
  // record can be written back unaltered at the end.
  const stored = ana.records(AcompanhamentoSchema).get("pipeline-laboratorio");
  const actions = [{ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL" as const] }];
  const regras = [{ id: "pronto", trigger: "ON_ENTER", actions }];
  // Replaces the rules of the one stage instead of adding to them, so a message on entering it
  // comes from the rule given here.
  const etapas = stored.etapas!.map((stage) => (stage.code === "PRONTO_RETIRADA" ? { ...stage, regras } : stage));
  ana.records(AcompanhamentoSchema).update(stored.id!, { ...stored, etapas });
  await move(ids[1], "PRONTO_RETIRADA");
  // Lets the mail rule finish before the merge. The second wait, after the merge, gives a wrongly
  // repeated message the time to turn up; without it the zero below could simply be read too
  // early.
  await stagesAtRest();
  const { id = "" } = await call(ana, "POST", "/mescla", { tipo: "ped", ids });
  await stagesAtRest();
  const told = (of: string) => ana.records(MessageSchema).count({ match: { documentId: of } });
  // The merged order takes over the stage of the glasses although its other part had not left the
  // start. It hasn't entered that stage, though: one message for the sale with the glasses, none
  // for the merged one.
  expect([(await read(id)).acompanhamento!.code, told(ids[1]), told(id)]).toEqual(["PRONTO_RETIRADA", 1, 0]);
  ana.records(AcompanhamentoSchema).update(stored.id!, stored);
});

it("the stages of the laboratory are there when they are needed, unless the company has switched them off", async () => {
  const pipelines = ana.records(AcompanhamentoSchema);
  const id = await sale({ receita: { tipo: "OCULOS" }, pares: [{ id: "a" }] });
  // Takes the pipeline away if an earlier test has left it there, so that the move has to provide
  // it. The stage lab-montagem then shows that it did.
  if (pipelines.find("pipeline-laboratorio")) pipelines.hide("pipeline-laboratorio");
  await move(id, "MONTAGEM");
  expect((await read(id)).acompanhamento!.id).toBe("lab-montagem");
  const other = await sale();
  const stored = pipelines.get("pipeline-laboratorio");
  // Switched off is another case than hidden: the company has decided it, so the move is refused
  // and says where to switch the pipeline on again. It is put back afterwards for the tests that
  // follow.
  pipelines.update(stored.id!, { ...stored, active: false });
  expect(await outcome(move(other, "MONTAGEM"))).toMatch("Reative em Cadastros Gerais");
  pipelines.update(stored.id!, stored);
});

it("a copy of the sale has the prescription, and not what became of the first glasses", async () => {
  const id = await sale();
  const copy = await call(ana, "POST", `/${id}/clone`, { id });
  expect(copy.otica).toMatchObject({ od: { esferico: -1.25 }, pares: [{ lenteDescricao: "CR-39" }] });
  // Searches the whole text of the copy, so the laboratory's name or the measured power would be
  // found in whatever field it had slipped into.
  expect(JSON.stringify(copy.otica)).not.toMatch(/Lab Sul|1,38/);
});

it("only the laboratory's paper has the prescription", async () => {
  // A positive sphere with cylinder and axis stands beside an eye that has a sphere alone, to show
  // both ways of writing: 0.5 becomes "+0,50", a missing cylinder an empty text. The minus on
  // paper is the typographic sign and not the hyphen.
  const id = await sale({ ...glasses, oe: { esferico: 0.5, cilindro: -0.75, eixo: 10 } });
  const print = async (modelo: string, who = ana) =>
    (await shop.call<{ response: { data: string } }>(who, "POST", "/pedidos/print", { ids: [id], modelo })).response
      .data;
  const [paper] = (JSON.parse(await print("OticaOsLaboratorio")) as { data: object[] }).data;
  expect(paper).toMatchObject({
    olhos: [
      { esferico: "−1,25", cilindro: "" },
      { esferico: "+0,50", cilindro: "−0,75", eixo: "10°" },
    ],
    pares: [{ titulo: "Par 1 (longe)", lente: "CR-39", numeroOs: "7" }],
  });
  // Printed by the administrator, who may read prescriptions, so their absence is due to the paper
  // and not to a missing right. The pattern accepts point or comma, which catches the power raw as
  // well as formatted.
  for (const name of ["PedidoA4", "PedidoTermoGarantia"]) expect(await print(name)).not.toMatch(/Inês|1[.,]25/);
  expect(await outcome(print("OticaOsLaboratorio", seller))).toMatch(/permiss/i);
});

it("the customer's paper tells what is left to pay after a down payment, and when to come back", async () => {
  const id = await sale();
  const paper = async () =>
    (
      JSON.parse(
        (
          await shop.call<{ response: { data: string } }>(ana, "POST", "/pedidos/print", {
            ids: [id],
            modelo: "PedidoA4",
          })
        ).response.data,
      ) as { data: object[] }
    ).data[0];
  await call(ana, "PUT", `/${id}`, {
    id,
    pedido: { previsaoEntrega: "2026-12-30T03:00:00Z" },
    updateMask: { paths: ["previsaoEntrega"] },
  });
  await call(ana, "POST", `/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 130.1 }] });
  // 480 less 130.10 leaves 349.90. The number is compared exactly, so a remainder with a rounding
  // error would fail.
  expect(await paper()).toMatchObject({ faltaPagar: 349.9, entregaPrometida: expect.stringContaining("2026-12-30") });
  await call(ana, "POST", `/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 349.9 }] });
  // Once the sale is paid the field has to be gone, not zero.
  expect(await paper()).not.toHaveProperty("faltaPagar");
});

it("an optician who asks for examples gets glasses, and is rid of them again", async () => {
  // Uses the second company, which has its ramoAtividade set and no sales from the other tests, so
  // the counts concern the examples alone.
  const owner = shop.as("nova.admin");
  await shop.call(owner, "POST", "/onboarding/seed-data");
  const made = owner.records(PedidoSchema).list({ match: { tipo: "ped" } });
  // Orders without a stage are counted together as one value, the empty text, so the five may
  // include it.
  expect(new Set(made.map(({ acompanhamento }) => acompanhamento?.code || "")).size).toBe(5);
  expect(await shop.call(owner, "DELETE", "/onboarding/seed-data")).toMatchObject({ kept: 0 });
  expect(owner.records(PedidoSchema).count()).toBe(0);
});

it("glasses with lenses that nobody has sold stand in the word of the day", async () => {
  const lens = (valorUnitario: number) =>
    ana.records(ProdutoSchema).create({ nome: "Lente", valorUnitario, situacao: "ATIVO" }).id!;
  const [simple, dear] = [lens(150), lens(2900)];
  const user = { name: "Célia", email: "celia@x.example", username: "celia", defaultOrgId: "otica" };
  shop.system.users.create({ ...user, orgs: { otica: memberOf("otica", "sales") } }, "celia");
  const celia = shop.as("celia");
  const withLens = (lenteProdutoId: string): OticaJson => ({
    ...glasses,
    ocorrencias: [],
    pares: [{ id: "a", lenteProdutoId }],
  });
  // The sale is written with the cheap lens in both the pair and the lines. The seller then
  // changes the pair alone and sends it to the laboratory, so the order asks for a lens that its
  // lines don't have.
  const toldAfter = async (lenteProdutoId: string) => {
    const produtos = [{ produtoId: simple, quantidade: 1 }];
    const { id } = await call(ana, "POST", "", { pedido: { tipo: "ped", otica: withLens(simple), produtos } });
    const body = { pedido: { otica: withLens(lenteProdutoId) }, updateMask: { paths: ["otica"] } };
    await call(celia, "PUT", `/${id}`, body);
    await shop.call(celia, "POST", `/pedidos/${id}/acompanhamento`, { code: "NO_LABORATORIO" });
    return inboxOf(ana, "otica.admin").flatMap(({ title }) => (title!.startsWith("Célia") ? title! : []));
  };
  expect(await toldAfter(simple)).toEqual([]);
  // The lens of 2900 is told at its full price; the 150 of the lens that was sold is not taken
  // off.
  expect(await toldAfter(dear)).toEqual(["Célia: R$ 2.900,00 em devoluções, descontos e retiradas hoje"]);
});

it("glasses that are made again long after their delivery stand there as well", async () => {
  const id = await sale();
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 480 }] });
  const user = { name: "Dulce", email: "dulce@x.example", username: "dulce", defaultOrgId: "otica" };
  shop.system.users.create({ ...user, orgs: { otica: memberOf("otica", "sales") } }, "dulce");
  const start = Date.now();
  const toldAfter = async (days: number) => {
    // Fakes Date alone, so real timers go on working and the requests can finish. The days are
    // counted from one fixed start, and the real clock is back before the inbox is read.
    vi.useFakeTimers({ toFake: ["Date"], now: start + days * 86_400_000 });
    const dulce = shop.as("dulce");
    for (const code of ["ENTREGUE", "NO_LABORATORIO"])
      await shop.call(dulce, "POST", `/pedidos/${id}/acompanhamento`, { code });
    vi.useRealTimers();
    return inboxOf(ana, "otica.admin").flatMap(({ title }) => (title!.startsWith("Dulce:") ? title! : []));
  };
  expect([await toldAfter(0), await toldAfter(60)]).toEqual([[], []]);
  // Each round delivers the glasses again just before it sends them back, so on day 365 the latest
  // delivery is only moments old and the sale is told all the same. After 0 and 60 days it was
  // not; then the full 480 is.
  expect(await toldAfter(365)).toEqual(["Dulce: R$ 480,00 em devoluções, descontos e retiradas hoje"]);
});

it("glasses that are made again for others, and boxes of contact lenses that nobody has sold, are told whatever is noted of them", async () => {
  const user = { name: "Enzo", email: "enzo@x.example", username: "enzo", defaultOrgId: "otica" };
  shop.system.users.create({ ...user, orgs: { otica: memberOf("otica", "sales") } }, "enzo");
  const enzo = shop.as("enzo");
  const told = () => inboxOf(ana, "otica.admin").flatMap(({ title }) => (title!.startsWith("Enzo") ? title! : []));
  // Without any rework noted, unlike the shared glasses, so nothing in the order explains why they
  // are made a second time.
  const id = await sale({ ...glasses, ocorrencias: [] });
  const step = (of: string, code: string) => shop.call(enzo, "POST", `/pedidos/${of}/acompanhamento`, { code });
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 480 }] });
  await step(id, "NO_LABORATORIO");
  await step(id, "ENTREGUE");
  expect(told()).toEqual([]);
  await step(id, "NO_LABORATORIO");
  const again = "Enzo mandou fazer de novo 1 par de óculos hoje";
  expect(told()).toEqual([again]);
  // Two more rounds, now into MONTAGEM instead of NO_LABORATORIO, which counts just as well: 1 and
  // 2 make 3 pairs. The notice of the day is rewritten with the new number, not joined by another,
  // and the value of the sale, 480, is told beside it.
  for (const _ of [1, 2]) for (const code of ["ENTREGUE", "MONTAGEM"]) await step(id, code);
  const remade = again.replace("1 par", "3 pares");
  expect(told()).toEqual([remade, "Enzo: R$ 480,00 em devoluções, descontos e retiradas hoje"]);

  const lenses = { receita: { tipo: "LENTE_CONTATO" }, lenteContato: { caixas: 2 } };
  const produtos = [{ nome: "Caixa de lentes", quantidade: 2, valorUnitario: 190 }];
  const { id: boxes = "" } = await call(ana, "POST", "", { pedido: { tipo: "ped", otica: lenses, produtos } });
  await step(boxes, "NO_LABORATORIO");
  // Two boxes sold and two ordered: the list keeps its two notices.
  expect(told()).toHaveLength(2);
  const body = { pedido: { otica: { ...lenses, lenteContato: { caixas: 12 } } }, updateMask: { paths: ["otica"] } };
  await call(enzo, "PUT", `/${boxes}`, body);
  // Of 12 boxes 2 were sold, so 10 at 190 are missing, which is 1900. With the 480 from the
  // glasses the day comes to 2380.
  expect(told()).toContain("Enzo: R$ 2.380,00 em devoluções, descontos e retiradas hoje");
});

it("the laboratory works by its paper: what was printed has to be sold, whatever stands in the order later", async () => {
  const user = { name: "Ugo", email: "ugo@x.example", username: "ugo", defaultOrgId: "otica" };
  shop.system.users.create({ ...user, orgs: { otica: memberOf("otica", "sales") } }, "ugo");
  const ugo = shop.as("ugo");
  const goods = (nome: string, valorUnitario: number) =>
    ana.records(ProdutoSchema).create({ nome, valorUnitario, situacao: "ATIVO" }).id!;
  const [simple, dear, monthly] = [goods("Simples", 150), goods("Premium", 1200), goods("Lente mensal", 190)];
  // Its id isn't kept, because the contact lenses at the end refer to it by name alone.
  goods("Tórica diária", 690);
  const told = () => inboxOf(ana, "otica.admin").flatMap(({ title }) => (title!.startsWith("Ugo:") ? title! : []));
  const withLens = (lenteProdutoId: string): OticaJson => ({ ...glasses, pares: [{ id: "a", lenteProdutoId }] });
  const write = async (tipo: string, otica: OticaJson, produtoId: string) =>
    (await call(ugo, "POST", "", { pedido: { tipo, otica, produtos: [{ id: "l", produtoId, quantidade: 1 }] } })).id!;
  // Builds the mask from the keys of the given order, so exactly the fields that are passed get
  // written.
  const change = (id: string, pedido: PedidoJson) =>
    call(ugo, "PUT", `/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } });
  const print = (id: string) => shop.call(ugo, "POST", "/pedidos/print", { ids: [id], modelo: "OticaOsLaboratorio" });
  const pay = (id: string, valorPago: number) =>
    shop.call(ana, "POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  // A quote may be printed, but its paper has to say that it isn't to be made. The amounts below
  // show that its dear lens isn't counted either.
  expect(JSON.stringify(await print(await write("orc", withLens(dear), dear)))).toMatch("ORÇAMENTO: NÃO FAZER");
  const honest = await write("ped", withLens(simple), simple);
  await print(honest);
  await pay(honest, 150);
  expect(told()).toEqual([]);
  // The dear lens is in the order just long enough to be printed. Putting the simple one back
  // doesn't undo the paper, so its 1200 are told although order and payment agree again.
  await change(honest, { otica: withLens(dear) });
  await print(honest);
  await change(honest, { otica: withLens(simple) });
  expect(told()).toEqual(["Ugo: R$ 1.200,00 em devoluções, descontos e retiradas hoje"]);
  // The other way round: sold and printed with the dear lens, then the line is exchanged and the
  // prescription removed. This adds another 1200, which makes the 2400 expected below.
  const cheaper = await write("ped", withLens(dear), dear);
  await print(cheaper);
  await shop.call(ugo, "POST", `/pedidos/${cheaper}/produtos`, { product: { produtoId: simple, quantidade: 1 } });
  await shop.call(ugo, "DELETE", `/pedidos/${cheaper}/produtos/l`);
  await call(ugo, "PUT", `/${cheaper}`, { pedido: { otica: null }, updateMask: { paths: ["otica"] } });
  await pay(cheaper, 150);
  // A sale that is cancelled was often written anew: whoever has its paper must hear of it, and nobody is suspected.
  const cancelled = await write("ped", withLens(dear), dear);
  await print(cancelled);
  await shop.call(ugo, "POST", `/pedidos/${cancelled}/cancel`, { reason: "Engano" });
  // Still 2400, so the cancelled sale adds no amount. Its notice is a separate one about the
  // printed paper.
  expect(told()).toEqual(["Ugo: R$ 2.400,00 em devoluções, descontos e retiradas hoje"]);
  expect(inboxOf(ana, "otica.admin").map(({ title }) => title)).toContainEqual(
    expect.stringMatching("acabou depois de impressa a OS de laboratório"),
  );
  // The same paper twice is a copy; one with other powers makes another pair.
  const again = () =>
    inboxOf(ana, "otica.admin").flatMap(({ title }) => (title!.startsWith("Ugo imprimiu") ? title! : []));
  const marta = await write("ped", withLens(simple), simple);
  await pay(marta, 150);
  await print(marta);
  await shop.call(ana, "POST", `/pedidos/${marta}/acompanhamento`, { code: "ENTREGUE" });
  await print(marta);
  expect(again()).toEqual(["Ugo imprimiu outra receita para 1 par de óculos hoje"]);
  // The new power and dnp make it another paper, and the count goes from 1 to 2. The print before
  // it repeated the same prescription, after the delivery.
  await change(marta, { otica: { ...withLens(simple), od: { esferico: -4, dnp: 30 } } });
  await print(marta);
  expect(again()).toEqual(["Ugo imprimiu outra receita para 2 pares de óculos hoje"]);
  const lenses = { receita: { tipo: "LENTE_CONTATO" }, lenteContato: { od: { marcaModelo: "Tórica diária" } } };
  const boxes = await write("ped", lenses, monthly);
  await shop.call(ugo, "POST", `/pedidos/${boxes}/acompanhamento`, { code: "NO_LABORATORIO" });
  // The lens named in the prescription costs 690 and the one sold 190. Here the difference counts,
  // so 2400 and 500 make 2900.
  expect(told()).toEqual(["Ugo: R$ 2.900,00 em devoluções, descontos e retiradas hoje"]);
});

// Five honest ways of selling whose lines don't match the prescription piece by piece. None of
// them may raise a notice.
it("glasses at one price, in a kit, with a similar lens or in the customer's own frame, and contact lenses by the pair are what was sold", async () => {
  const user = { name: "Vera", email: "vera@x.example", username: "vera", defaultOrgId: "otica" };
  shop.system.users.create({ ...user, orgs: { otica: memberOf("otica", "sales") } }, "vera");
  const goods = (nome: string, more: object = {}) =>
    ana.records(ProdutoSchema).create({ nome, valorUnitario: 400, situacao: "ATIVO", ...more }).id!;
  const [whole, lens, frame] = [goods("Óculos completo"), goods("Lente", { ncm: "90015000" }), goods("Armação")];
  const similar = goods("Lente de outra marca", { ncm: "90015000" });
  const composicao = [lens, frame].map((itemId) => ({ itemId, quantidade: 1 }));
  // Sold at 400 although its parts would cost 800 singly, so the lens and the frame have to be
  // found through composicao.
  const kit = goods("Kit", { composto: true, composicao });
  const pair = goods("Lente de contato anual", { un: "PAR" });
  const sell = async (produtoId: string, otica: OticaJson) => {
    const pedido = { tipo: "ped", otica, produtos: [{ produtoId, quantidade: 1 }] };
    const { id } = await call(shop.as("vera"), "POST", "", { pedido });
    await shop.call(shop.as("vera"), "POST", `/pedidos/${id}/acompanhamento`, { code: "NO_LABORATORIO" });
  };
  const withPair = (par: object): OticaJson => ({ ...glasses, pares: [{ id: "a", ...par }] });
  await sell(whole, withPair({ lenteDescricao: "Simples", armacaoDescricao: "Preta" }));
  await sell(kit, withPair({ lenteProdutoId: lens, armacaoProdutoId: frame }));
  // The frame has a product but was not sold; armacaoPropria says that the customer brought it.
  await sell(lens, withPair({ lenteProdutoId: lens, armacaoProdutoId: frame, armacaoPropria: true }));
  // The lens in the pair is not the one sold, but it has the same ncm and the same price.
  await sell(lens, withPair({ lenteProdutoId: similar }));
  // One piece was sold and two boxes are ordered. They agree because the product's unit is PAR, so
  // a single piece covers both.
  await sell(pair, { receita: { tipo: "LENTE_CONTATO" }, lenteContato: { caixas: 2 } });
  expect(inboxOf(ana, "otica.admin").filter(({ title }) => title!.startsWith("Vera"))).toEqual([]);
});
