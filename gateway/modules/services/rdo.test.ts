import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { EnvelopeJson, SendResultJson } from "#schema/esign/esign_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { DashboardResponseJson, LancamentoJson, RdoEquipeJson, RdoJson } from "#schema/rdo/rdo_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { createOrder, orders } from "../orders/shared/orders.ts";
import { tellOrigin } from "../signatures/origins.ts";
import { suggestHours } from "./overtime.ts";

const at = (text: string) => new Date(text).toISOString();
const shift = (pessoaNome: string, entrada: string, saida: string, more: RdoEquipeJson = {}): RdoEquipeJson => ({
  pessoaNome,
  entrada: at(entrada),
  saida: at(saida),
  ...more,
});

it.each<[string, RdoEquipeJson[], [number, number, number][]]>([
  ["a long Monday", [shift("Ana", "2026-11-16T08:00", "2026-11-16T19:00", { intervaloMinutos: 60 })], [[120, 0, 0]]],
  [
    "a Sunday and a holiday",
    [shift("Ana", "2026-11-15T08:00", "2026-11-15T12:00"), shift("Bia", "2026-11-20T08:00", "2026-11-20T18:00")],
    [
      [0, 240, 0],
      [0, 600, 0],
    ],
  ],
  [
    "two shifts in one day, written the wrong way round",
    [shift("Ána ", "2026-11-16T14:00", "2026-11-16T20:00"), shift("ana", "2026-11-16T07:00", "2026-11-16T12:00")],
    [
      [180, 0, 0],
      [0, 0, 0],
    ],
  ],
  ["a night", [shift("Ana", "2026-11-16T21:00", "2026-11-17T06:00", { intervaloMinutos: 60 })], [[0, 0, 420]]],
  ["an early morning", [shift("Ana", "2026-11-17T03:30", "2026-11-17T09:00")], [[0, 0, 90]]],
  ["a row without hours", [{ pessoaNome: "Ana" }], [[0, 0, 0]]],
])("suggests the hours of %s", (_name, rows, expected) => {
  expect(
    suggestHours(rows).map(({ horas50Minutos, horas100Minutos, noturnoMinutos }) => [
      horas50Minutos,
      horas100Minutos,
      noturnoMinutos,
    ]),
  ).toEqual(expected);
});

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Oficina" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

const call = <T>(verb: string, path: string, body?: object) => shop.call<T>(ana, verb, path, body);
const makeReport = async (pedidoId: string, equipe: RdoEquipeJson[], dataExecucao = at("2026-11-16T12:00")) =>
  (await call<{ rdo: RdoJson }>("POST", "/rdo", { rdo: { pedidoId, dataExecucao, equipe } })).rdo;
const finish = (id = "") => call<{ rdo: RdoJson }>("POST", `/rdo/${id}/finaliza`);
const post = async (pedidoId = "") =>
  (await call<{ lancamento: LancamentoJson }>("POST", "/rdo/lancamentos", { pedidoId })).lancamento;
const newOrder = (more: PedidoJson = {}) =>
  createOrder(ana, { tipo: "os", pessoa: { nome: "Hotel Serra" }, os: { unidade: "Centro" }, ...more }).id!;
const total = (id: string) => orders(ana).get(id).valorTotal;

it("bills each hour once, and again only after the posting is undone", async () => {
  const pedidoId = newOrder();
  const crew = ["Davi", "Eva"].map((name) =>
    shift(name, "2026-11-16T08:00", "2026-11-16T19:00", { intervaloMinutos: 60, horas50Minutos: 120 }),
  );
  const report = await makeReport(pedidoId, crew);
  expect(report).toMatchObject({
    codigo: `${orders(ana).get(pedidoId).numero}-1`,
    status: "RDO_STATUS_RASCUNHO",
    pessoa: { nome: "Hotel Serra" },
    unidade: "Centro",
  });
  expect(await outcome(post(pedidoId))).toMatch(/serviço de código "HT"/);
  ana
    .records(ServicoSchema)
    .create({ nome: "Hora técnica", codigo: "HT", un: "H", valorUnitario: 90, situacao: "ATIVO" });
  expect(await outcome(post(pedidoId))).toMatch(/Não há horas a lançar/);
  await finish(report.id);
  await finish(report.id);
  const posting = await post(pedidoId);
  expect([posting.itens!.length, total(pedidoId)]).toEqual([4, 1980]);
  expect(await outcome(post(pedidoId))).toMatch(/Não há horas a lançar/);
  for (const step of [
    () => call("PUT", "/rdo", { id: report.id, rdo: report }),
    () => call("POST", `/rdo/${report.id}/reabre`),
    () => call("DELETE", `/rdo/${report.id}`),
  ]) {
    expect(await outcome(step())).toMatch(/RELATORIO_TRAVADO: .*Desfaça o lançamento/);
  }
  await call("DELETE", `/rdo/lancamentos/${posting.id}`);
  expect([orders(ana).get(pedidoId).servicos ?? [], total(pedidoId) ?? 0]).toEqual([[], 0]);
  await post(pedidoId);
  expect([orders(ana).get(pedidoId).servicos!.length, total(pedidoId)]).toEqual([4, 1980]);
});

it.each<[string, PedidoJson]>([
  ["quoted", { origem: "orcamento", servicos: [{ servicoNome: "Instalação", quantidade: 1, valorUnitario: 700 }] }],
  ["typed", { servicos: [{ servicoId: "HT", quantidade: 8, valorUnitario: 90 }] }],
])("charges no hours beside %s work before somebody says so", async (_name, order) => {
  const hour = ana.records(ServicoSchema).first({ match: { codigo: "HT" } })!;
  const servicos = order.servicos!.map((line) => (line.servicoId ? { ...line, servicoId: hour.id } : line));
  const pedidoId = newOrder({ ...order, servicos });
  const { id } = await makeReport(pedidoId, [shift("Davi", "2026-11-16T08:00", "2026-11-16T16:00")]);
  await finish(id);
  const agreed = total(pedidoId)!;
  expect(await outcome(post(pedidoId))).toMatch(/somariam mais R\$\s720,00/);
  expect(total(pedidoId)).toBe(agreed);
  await call("POST", "/rdo/lancamentos", { pedidoId, alemDoCombinado: true });
  expect(total(pedidoId)).toBe(agreed + 720);
});

it("counts 50 minutes at 90.00 as 75.00, over all reports of a person", async () => {
  const pedidoId = newOrder();
  for (const [from, to] of [
    ["08:00", "08:20"],
    ["09:00", "09:30"],
  ])
    await finish((await makeReport(pedidoId, [shift("Davi", `2026-11-16T${from}`, `2026-11-16T${to}`)])).id);
  const { itens, codigos } = await post(pedidoId);
  expect([itens, codigos!.length, total(pedidoId)]).toMatchObject([
    [{ minutos: 50, quantidade: 0.833333, total: 75 }],
    2,
    75,
  ]);
});

it("bills the hours of a person once, though two colleagues have written them down", async () => {
  const pedidoId = newOrder();
  const reportOf = async (...rows: RdoEquipeJson[]) => (await makeReport(pedidoId, rows)).id;
  await finish(await reportOf(shift("Davi", "2026-11-16T08:00", "2026-11-16T17:00", { intervaloMinutos: 60 })));
  const second = await reportOf(
    shift(" dávi ", "2026-11-16T09:00", "2026-11-16T17:30"),
    shift("Eva", "2026-11-16T08:00", "2026-11-16T12:00"),
  );
  expect(await outcome(finish(second))).toMatch(/mais de uma vez no mesmo horário nos relatórios \d+-1 e \d+-2/);
  expect(await outcome(call("POST", "/rdo/lancamentos", { pedidoId, incluiRascunhos: true }))).toMatch(
    /mais de uma vez no mesmo horário/,
  );
  // Overtime after the day, and a quarter of an hour in the break, are work of their own.
  const own = [
    shift("Davi", "2026-11-16T17:00", "2026-11-16T18:00"),
    shift("Davi", "2026-11-16T12:15", "2026-11-16T12:30"),
  ];
  await call("PUT", "/rdo", { id: second, rdo: { equipe: own }, updateMask: { paths: ["equipe"] } });
  await finish(second);
  await post(pedidoId);
  expect(total(pedidoId)).toBe(832.5);
});

it("bills the hours of a person to one customer, and a cancelled order's to the next", async () => {
  const [wrong, right] = [newOrder(), newOrder({ pessoa: { nome: "Pousada Mar" } })];
  const day = "2026-11-18";
  const reportOf = async (id: string, from: string, pessoaId = "davi") =>
    (await makeReport(id, [shift("Davi", `${day}T${from}`, `${day}T12:00`, { pessoaId })], at(`${day}T12:00`))).id;
  await finish(await reportOf(wrong, "08:00"));
  await finish(await reportOf(right, "08:00", ""));
  const { numero } = orders(ana).get(wrong);
  const other = newOrder();
  const twice = await reportOf(other, "10:00");
  expect(await outcome(finish(twice))).toContain(`no mesmo horário nos relatórios ${numero}-1 e `);
  await call("POST", `/pedidos/${wrong}/cancel`, { reason: "Cliente errado" });
  expect(await outcome(finish(twice))).toBe("done");
});

it("keeps the crew that two people write down at once, each row once", async () => {
  const opened = await makeReport(newOrder(), [
    shift("Davi", "2026-11-16T08:00", "2026-11-16T12:00"),
    shift("Eva", "2026-11-16T08:00", "2026-11-16T12:00"),
  ]);
  const [davi, eva] = opened.equipe!;
  const save = async (...equipe: RdoEquipeJson[]) => {
    await new Promise((done) => setTimeout(done, 5));
    const { rdo } = await call<{ rdo: RdoJson }>("PUT", "/rdo", {
      id: opened.id,
      rdo: { ...opened, equipe },
      updateMask: { paths: ["equipe"] },
    });
    return rdo.equipe!.map(({ pessoaNome, funcao }) => [pessoaNome, funcao].filter(Boolean).join(" ")).sort();
  };
  const [gil, ivo] = ["Gil", "Ivo"].map((name) => shift(name, "2026-11-16T08:00", "2026-11-16T12:00"));
  expect(await save({ ...davi, funcao: "Técnico" }, eva!, gil!)).toEqual(["Davi Técnico", "Eva", "Gil"]);
  for (const _try of [1, 2]) expect(await save(davi!, ivo!)).toEqual(["Davi Técnico", "Gil", "Ivo"]);
});

it("keeps posted hours in their order, and out of its copies, until the posting is undone", async () => {
  const pedidoId = newOrder();
  const { id } = await makeReport(
    pedidoId,
    ["Davi", "Eva"].map((name) => shift(name, "2026-11-16T08:00", "2026-11-16T10:00")),
  );
  await finish(id);
  const posting = await post(pedidoId);
  const [line] = posting.itens!;
  expect(await outcome(call("DELETE", `/pedidos/${pedidoId}/servicos/${line!.id}`))).toMatch(
    /HORAS_LANCADAS: Hora técnica de Davi .*desfaça o lançamento/,
  );
  expect(total(pedidoId)).toBe(360);
  await call("POST", `/pedidos/${pedidoId}/servicos`, { service: { servicoNome: "Visita", valorUnitario: 50 } });
  await call("PUT", `/pedidos/${pedidoId}`, {
    id: pedidoId,
    pedido: { ...orders(ana).get(pedidoId), descontoValor: 82 },
  });
  const copy = (await call<{ pedido: PedidoJson }>("POST", `/pedidos/${pedidoId}/clone`)).pedido;
  expect([copy.servicos?.map(({ servicoNome }) => servicoNome), copy.valorTotal]).toEqual([["Visita"], 40]);
  expect(total(pedidoId)).toBe(328);
  await call("PUT", `/pedidos/${pedidoId}`, {
    id: pedidoId,
    pedido: { ...orders(ana).get(pedidoId), descontoValor: 0 },
  });
  await call("DELETE", `/rdo/lancamentos/${posting.id}`);
  expect(total(pedidoId)).toBe(50);
});

it("bills the hours of a cancelled order in the one that takes its place", async () => {
  const pedidoId = newOrder();
  await finish((await makeReport(pedidoId, [shift("Davi", "2026-11-16T08:00", "2026-11-16T12:00")])).id);
  await post(pedidoId);
  await call("POST", `/pedidos/${pedidoId}/cancel`, { reason: "Cliente errado" });
  const { pedido } = await call<{ pedido: PedidoJson }>("POST", `/pedidos/${pedidoId}/clone`);
  expect([pedido.servicos?.map(({ tecnicoNome }) => tecnicoNome), pedido.valorTotal]).toEqual([["Davi"], 360]);
});

it("is signed by the order's customer alone, and not before its hours are checked", async () => {
  const pedidoId = newOrder({ pessoa: { nome: "Hotel Serra" } });
  const { id = "" } = await makeReport(pedidoId, [shift("Davi", "2026-11-16T08:00", "2026-11-16T12:00")]);
  const send = async () => {
    const signers = [{ name: "Hotel Serra", email: "serra@x.example", role: "SIGNER_ROLE_PARTY" }];
    const items = [{ module: "ORIGIN_MODULE_DAILY_REPORT", recordId: id, signers }];
    return (await call<{ results: SendResultJson[] }>("POST", "/esign/send", { items, channel: "CHANNEL_EMAIL" }))
      .results[0]!;
  };
  const statusOf = async ({ envelopeId = "" }: SendResultJson) =>
    (await call<{ envelope: EnvelopeJson }>("GET", `/esign/${envelopeId}`)).envelope.status;
  const renamed = (nome: string) =>
    call("PUT", `/pedidos/${pedidoId}`, { pedido: { pessoa: { nome } }, updateMask: { paths: ["pessoa"] } });
  expect((await send()).error).toMatch(/ainda é um rascunho/);
  await finish(id);
  const first = await send();
  await renamed("Pousada Mar");
  expect(await statusOf(first)).toBe("ENVELOPE_STATUS_CANCELED");
  tellOrigin(ana, { module: "ORIGIN_MODULE_DAILY_REPORT", recordId: id, completedAt: at("2026-11-17T12:00") });
  await renamed("Hotel Vale");
  expect((await call<{ rdo: RdoJson }>("GET", `/rdo/${id}`)).rdo).toMatchObject({
    status: "RDO_STATUS_ASSINADO",
    pessoa: { nome: "Pousada Mar" },
  });
});

it("closes the photos of a report with it", async () => {
  const { id } = await makeReport(newOrder(), [shift("Davi", "2026-11-16T08:00", "2026-11-16T10:00")]);
  const add = (fileName: string) =>
    call<{ record: { files: { id: string }[] } }>("POST", `/rdo/${id}/files`, {
      files: [{ fileName, base64Content: "QQ==" }],
    });
  const [photo] = (await add("antes.jpg")).record.files;
  await finish(id);
  for (const step of [
    () => add("depois.jpg"),
    () => call("POST", `/rdo/${id}/files/remove`, { fileIds: [photo!.id] }),
    () => call("DELETE", `/filemanager/${photo!.id}`),
  ]) {
    expect(await outcome(step())).toMatch(/RELATORIO_TRAVADO/);
  }
  await call("POST", `/rdo/${id}/reabre`);
  expect((await add("depois.jpg")).record.files).toHaveLength(2);
});

it("refuses hours that cannot be, and a closed order", async () => {
  const pedidoId = newOrder();
  const { id } = await makeReport(pedidoId, [shift("Davi", "2026-11-16T08:00", "2026-11-16T07:00")]);
  expect(await outcome(finish(id))).toMatch(/A saída de Davi precisa ser depois da entrada/);
  await call("PUT", "/rdo", {
    id,
    rdo: { equipe: [shift("Davi", "2026-11-16T08:00", "2026-11-16T10:00")] },
    updateMask: { paths: ["equipe"] },
  });
  await finish(id);
  const order = orders(ana).get(pedidoId);
  ana.store.put("pedido.Pedido", "loja", { id: pedidoId, data: { ...order, situacao: "FECHADO" } as never });
  expect(await outcome(post(pedidoId))).toMatch(/já está fechada/);
  expect((await call<{ rdo: RdoJson }>("GET", `/rdo/${id}`)).rdo.lancamentoId).toBeFalsy();
  expect(await outcome(makeReport(createOrder(ana, { tipo: "ped" }).id!, []))).toMatch(/são de ordens de serviço/);
});

it("sums the hours of a period", async () => {
  const pedidoId = newOrder({ os: { unidade: "Litoral" } });
  const day = "2026-10-05";
  await makeReport(
    pedidoId,
    [
      shift("Davi", `${day}T08:00`, `${day}T18:00`, { horas50Minutos: 120 }),
      shift("Eva", `${day}T08:00`, `${day}T10:00`),
    ],
    at(`${day}T12:00`),
  );
  const sums = (more = {}) =>
    call<DashboardResponseJson>("POST", "/rdo/dashboard", {
      from: at(`${day}T00:00`),
      to: at(`${day}T23:59`),
      ...more,
    });
  expect(await sums()).toMatchObject({
    totalMinutos: 720,
    horasNormaisMinutos: 600,
    percentualExtras: 16.67,
    relatorios: 1,
    colaboradores: 2,
    ordens: 1,
    aLancarMinutos: 720,
    rascunhos: 1,
    unidades: [{ key: "Litoral" }],
  });
  expect(await sums({ unidade: "Centro" })).toMatchObject({
    totalMinutos: 0,
    percentualExtras: 0,
    unidades: [{ key: "Litoral" }],
  });
  await call("DELETE", `/pedidos/${pedidoId}`);
  expect(await sums()).toMatchObject({ totalMinutos: 720, aLancarMinutos: 0 });
});

it("keeps the reports of service orders that become one, and bills what is still open there", async () => {
  const [first, other] = [newOrder(), newOrder()];
  for (const [id, day] of [
    [first, "16"],
    [other, "17"],
  ]) {
    const report = await makeReport(
      id,
      [shift("Davi", `2026-11-${day}T08:00`, `2026-11-${day}T10:00`)],
      at(`2026-11-${day}T12:00`),
    );
    await finish(report.id);
  }
  const billed = await post(first);
  const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos/mescla", { tipo: "os", ids: [first, other] });
  expect(total(pedido.id!)).toBe(180);
  await post(pedido.id);
  expect(total(pedido.id!)).toBe(360);
  await call("DELETE", `/rdo/lancamentos/${billed.id}`);
  expect(total(pedido.id!)).toBe(180);

  // They did not belong together: the first has its hours again, and those of the other were billed in the merged one alone.
  await call("POST", `/pedidos/${pedido.id}/cancel`, { reason: "Engano" });
  expect(await outcome(post(first))).toMatch("Não há horas a lançar");
  await post(other);
  expect([first, other].map(total)).toEqual([180, 180]);
});
