// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { errorRecord } from "@/core/services/errors";
import { useConfigStore } from "@/core/stores/config";
import { type ItemModel, PedidoService } from "./PedidoService";

let service: PedidoService;
let sent: { verb: string; path: string; body: Record<string, unknown> }[];
let answers: (() => unknown)[];

beforeEach(() => {
  setActivePinia(createPinia());
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  service = new PedidoService("ped");
  sent = [];
  answers = [];
  service._executeRequest = vi.fn(async (path: string, verb: string, body: unknown) => {
    sent.push({ verb, path, body: body as Record<string, unknown> });
    return { data: (await answers.shift()?.()) ?? {} } as never;
  });
});
const open = (order: PedidoJson) => service.setRecord({ id: "1", revisao: 1, situacao: "PENDENTE", ...order });

it("asks the list for what the filters say", async () => {
  const filter = {
    main: "x",
    situacao: "PENDENTE",
    tags: " vip ",
    createdAtGte: "2026-01-02T03:00:00.000Z",
    createdAtLte: "2026-01-05T03:00:00.000Z",
    closeDateLte: "2026-01-05T23:59:59.000Z",
    conditions: [{ fieldName: "a" }],
  };
  await service.crudList(filter);
  expect(sent[0]!.body).toMatchObject({
    types: ["ped"],
    status: ["PENDENTE"],
    createdAtGte: "2026-01-02T00:00:00.000Z",
    createdAtLte: "2026-01-05T23:59:59.000Z",
    closeDateLte: "2026-01-05T23:59:59.000Z",
    filter: { conditions: [{ fieldName: "a" }, { fieldName: "tags[*].value", operator: "EQUALS", value: "VIP" }] },
  });
  // A second search starts from the caller's own conditions.
  expect(filter.conditions).toHaveLength(1);
  await new PedidoService().crudList.call(Object.assign(service, { tipoDocumento: "" }), { situacao: "", tags: "  " });
  expect(sent[1]!.body).not.toHaveProperty("types");
  expect(sent[1]!.body).not.toHaveProperty("status");
});

it("keeps what was typed when an item is added, and drops answers that were overtaken", async () => {
  open({ obs: "", produtos: [] });
  service.record.obs = "Entregar cedo";
  answers = [
    () => ({ pedido: { id: "1", revisao: 3, produtos: [{ id: "b" }, { id: "a" }] } }),
    () => ({ pedido: { id: "1", revisao: 2, produtos: [{ id: "b" }] } }),
  ];
  await service.addProduto({ id: "p", nome: "Café" });
  expect(service.record).toMatchObject({ obs: "Entregar cedo", revisao: 3, produtos: [{ id: "b" }, { id: "a" }] });
  await service.addProduto({ id: "q" });
  expect(service.record.produtos).toHaveLength(2);
  expect(service.recordChanged()).toBe(true);
});

it("saves what was typed of the machine beside what a colleague typed of it", async () => {
  open({ os: { modelo: "X1" } });
  service.record.os!.defeitoReclamado = "Não liga";
  service.take({ id: "1", revisao: 2, os: { modelo: "X2" } });
  expect(service.record.os).toMatchObject({ modelo: "X2", defeitoReclamado: "Não liga" });
  await service.save();
  expect(sent[0]!.body.updateMask).toEqual({ paths: ["os.defeitoReclamado"] });
});

it("two people in the same glasses: what one typed stands beside what the other saved, and travels alone", async () => {
  const pares = [{ id: "a", uso: "LONGE" }];
  open({ otica: { od: { esferico: -1, cilindro: 0 }, pares } });
  expect(service.recordChanged()).toBe(false);
  service.record.otica!.acuidadeVisual!.sc!.olhoDireito!.longe = "20/30";
  service.take({
    id: "1",
    revisao: 2,
    otica: { od: { esferico: -1 }, pares: [{ ...pares[0], conferencia: { conferidoPor: "Davi" } }] },
  });
  expect(service.record.otica).toMatchObject({
    acuidadeVisual: { sc: { olhoDireito: { longe: "20/30" } } },
    pares: [{ uso: "LONGE", conferencia: { conferidoPor: "Davi", od: {} } }],
  });
  answers = [() => ({ pedido: { id: "1", revisao: 3 } })];
  await service.save();
  expect(sent[0]!.body.updateMask).toEqual({ paths: ["otica.acuidadeVisual.sc.olhoDireito.longe"] });
});

it("sends a line under the same id until it got an answer", async () => {
  open({});
  const item = { id: "p", nome: "Café" };
  answers = [() => Promise.reject(new Error("lost")), () => ({ pedido: { id: "1", revisao: 2 } })];
  await expect(service.addProduto(item)).rejects.toThrow("lost");
  await service.addProduto(item);
  expect(sent[0]!.body.productId).toBe(sent[1]!.body.productId);
});

it("asks the sale for payments that got no answer, before it speaks of a failure", async () => {
  open({});
  const lost = () => Promise.reject(errorRecord("A conexão caiu.", { code: "NO_RESPONSE" }));
  const paid = { pedido: { id: "1", revisao: 2, situacao: "FECHADO", pagamentos: [{ id: "pay" }] } };
  answers = [lost, () => ({ pedido: { id: "1", revisao: 1 } }), lost, () => paid];
  const pay = () => service.addPagamento([{ id: "cash", valor: 10, paymentId: "pay" }]);
  await expect(pay()).rejects.toMatchObject({ code: "NO_RESPONSE" });
  expect(await pay()).toMatchObject(paid.pedido);
});

it("stores a new sale with its first product, and once, though the answer is lost and the quantity changed", async () => {
  const stored = (id: string, quantidade: number) => ({
    pedido: { id: "9", revisao: 1, produtos: [{ id, quantidade }] },
  });
  const item: ItemModel = { id: "p", nome: "Café", quantidade: 1 };
  answers = [() => stored(item.lineId!, 1), () => Promise.reject(errorRecord("lost"))];
  expect(await service.addProduto(item)).toMatchObject({ quantidade: 1 });
  expect(sent).toMatchObject([
    { path: "/pedidos", body: { pedido: { tipo: "ped", produtos: [{ id: item.lineId, produtoId: "p" }] } } },
  ]);

  service.newRecord();
  const next: ItemModel = { ...item, lineId: undefined };
  await expect(service.addProduto(next)).rejects.toThrow("lost");
  expect(service.record.produtos).toEqual([]);
  next.quantidade = 3;
  const known = () =>
    Promise.reject(errorRecord("done", { code: "ALREADY_DONE", body: { answer: stored(next.lineId!, 1) } }));
  answers = [known, () => stored(next.lineId!, 1), () => stored(next.lineId!, 3)];
  await service.addProduto(next);
  expect(sent.at(-1)).toMatchObject({
    path: "/pedidos/9/produtos",
    body: { productId: next.lineId, product: { quantidade: 3 } },
  });
  expect(sent.filter(({ verb, path }) => verb === "POST" && path === "/pedidos")).toHaveLength(3);
});

it("stores a new sale before a product whose price somebody may have to approve", async () => {
  for (const typed of [
    { valorUnitario: 5, valorUnitarioOriginal: 10 },
    { valorUnitario: 10, valorUnitarioOriginal: 10, descontoValor: 4 },
  ]) {
    sent = [];
    service.newRecord();
    answers = [
      () => ({ pedido: { id: "9", revisao: 1 } }),
      () => Promise.reject(errorRecord("approve", { code: "APPROVAL_REQUIRED" })),
    ];
    await expect(service.addProduto({ id: "p", nome: "Café", quantidade: 1, ...typed })).rejects.toThrow("approve");
    expect(sent.map(({ path }) => path)).toEqual(["/pedidos", "/pedidos/9/produtos"]);
    expect((sent[0]!.body.pedido as PedidoJson).produtos ?? []).toEqual([]);
  }
});

it("enters services one after the other", async () => {
  open({});
  answers = [
    () =>
      new Promise((resolve) => setTimeout(resolve, 5, { pedido: { id: "1", revisao: 2, servicos: [{ id: "a" }] } })),
    () => ({ pedido: { id: "1", revisao: 3, servicos: [{ id: "a" }, { id: "b" }] } }),
  ];
  await Promise.all([service.addServico({ id: "s" }), service.addServico({ id: "s" })]);
  expect(service.record.servicos).toHaveLength(2);
});

it("turns the dialog's entries into payments", async () => {
  open({});
  answers = [() => ({ pedido: { id: "1", revisao: 2 } })];
  await service.addPagamento([{ id: "f", tipoPagamento: "CARTA CREDITO", codigoTransacao: " 77 ", valor: 10 }]);
  expect(sent[0]).toMatchObject({
    path: "/pedidos/1/payments",
    body: { payments: [{ cartaCreditoId: "77", cartaoCodigoAutorizacao: "", numeroParcelas: 1, valorPago: 10 }] },
  });
});

it("starts a customer from nothing", async () => {
  open({ pessoa: { id: "old", endCidade: "Ouro Preto", email: "a@x.example" } });
  answers = [() => ({ pedido: { id: "1", revisao: 2, pessoa: { id: "new", nome: "Rita" } } })];
  await service.setPessoa({ id: "new", name: "Rita" });
  expect(sent[0]!.body).toMatchObject({
    updateMask: { paths: ["pessoa"] },
    pedido: { pessoa: { id: "new", endCidade: "", email: "" } },
  });
});

it("gives the sale to the customer's seller, unless another one was named or it is closed", async () => {
  const person = { id: "p", name: "Mercado", cliente: { vendedorId: "rita", vendedorNome: "Rita" } };
  for (const [before, after, situacao] of [
    ["", "rita", "PENDENTE"],
    ["jonas", "jonas", "PENDENTE"],
    ["", "", "FECHADO"],
  ]) {
    open({ vendedor: { id: before }, situacao });
    answers = [() => Promise.reject(new Error("lost"))];
    await expect(service.setPessoa(person)).rejects.toThrow("lost");
    expect(service.record.vendedor?.id).toBe(after);
  }
});

it("completes a record without its blocks", () => {
  const order = { pagamentosOnlineMaximoParcela: 3, checkoutUrl: "javascript:alert(1)" } as PedidoJson;
  service.setModel(order);
  expect(order).toMatchObject({
    pessoa: {},
    pagamentos: [],
    billing: { history: [] },
    transactionsOnline: { maxInstallments: 3, checkoutUrl: "" },
  });
  expect(order.qrCodeDocumento).toBeUndefined();
  useConfigStore().setConfig({ vendas: { qrCodeDocumento: true, qrCodeDocumentoDiasValidade: 30 } });
  service.setModel(order);
  expect(order.qrCodeDocumento).toEqual({ ativo: true, diasValidade: 30 });
});

it("refuses what makes no sense before it asks", async () => {
  await expect(service.sincronizaPessoa()).rejects.toMatchObject({
    message: "Salve o registro antes de sincronizar os dados da pessoa",
  });
  await expect(service.vincularNfManualmente("1", "nfe")).rejects.toMatchObject({
    message: "Salve o pedido antes de vincular uma NF",
  });
  await expect(service.recalcularComissao([null, ""])).rejects.toMatchObject({
    message: "Nenhum pedido informado para recalcular",
  });
  expect(sent).toEqual([]);
});

it.each(["atualizaEtapaEHistorico", "aplicaTabelaPreco", "effectuatePayments"] as const)(
  "keeps a new document on screen when an answer about the one before arrives late: %s",
  async (step) => {
    const service = new PedidoService("ped");
    service.setRecord({ id: "old", situacao: "PENDENTE" });
    let answer!: (value: object) => void;
    vi.spyOn(service, "call").mockReturnValue(new Promise((done) => (answer = done)) as never);
    const news = service[step]();
    service.newRecord();
    answer({ pedido: { id: "old", situacao: "CANCELADO" } });
    await news;
    expect(service.record.id).toBeFalsy();
  },
);

it("issues the note of another sale, also when its answer is lost, and leaves the open one alone", async () => {
  open({ obs: "" });
  service.record.obs = "Próxima venda";
  answers = [
    () => {
      throw errorRecord("", { code: "NO_RESPONSE" });
    },
    () => ({ pedido: { id: "9", nfceId: "n", nfceChave: "31" } }),
  ];
  expect(await service.orders.issueNote("9", "nfce")).toMatchObject({ id: "9", nfceChave: "31" });
  expect(sent.map(({ path }) => path)).toEqual(["/pedidos/gera-nf", "/pedidos/9"]);
  expect(service.record).toMatchObject({ id: "1", obs: "Próxima venda" });
});

it.each<[string, () => Promise<unknown>]>([
  ["copy", () => service.clonaPedido()],
  ["sale of a quote", () => service.criarRegistroByOrcamento("1")],
  ["sale with its note", () => service.gerarNfeNfce("nfce", ["1"])],
])("opens the answered %s only for those who wait for it", async (_, step) => {
  const answer = () => ({ pedido: { id: "9" }, pedidos: [{ id: "9" }] });
  open({});
  answers = [answer];
  await step();
  expect(service.record.id).toBe("9");
  open({});
  answers = [() => (open({ id: "2" }), answer())];
  await step();
  expect(service.record.id).toBe("2");
});
