import { expect, it } from "vitest";
import type { OticaParJson } from "#schema/pedido/optics_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { entregaPrometida, previsaoLaboratorio } from "./deadlines";
import { linhasCartaoLaboratorio } from "./laboratoryCard";
import { aplicaRetrabalho, etapaRetrabalho } from "./rework";

const settings = { prazoPadraoDiasUteis: 5, prazoLaboratorioDiasUteis: { sul: 2 }, diasMontagem: 1 };

it.each([
  // The 20th is a holiday.
  ["2026-11-18", "norte", "2026-11-26", "2026-11-27"],
  ["2026-11-18", "sul", "2026-11-23", "2026-11-24"],
  ["2026-12-22", undefined, "2026-12-30", "2026-12-31"],
])("sent on %s to %s: forecast %s, promised for %s", (sent, laboratory, forecast, promise) => {
  expect(previsaoLaboratorio(sent, settings, laboratory)).toBe(forecast);
  expect(entregaPrometida([sent, forecast, undefined], settings)).toBe(promise);
  expect(previsaoLaboratorio(sent, { diasMontagem: 1 })).toBeUndefined();
});

const lab = { pessoaNome: "Lab Sul", numeroOs: "77", previsao: "2026-11-26T03:00:00Z" };
const at = (code: string, pares: OticaParJson[], parId?: string): PedidoJson => ({
  acompanhamento: { code },
  otica: { pares, ocorrencias: parId ? [{ parId }, { parId: "b", resolvidaEm: "2026-11-01T00:00:00Z" }] : [] },
});

it.each<[PedidoJson, string, string[]]>([
  [at("NO_LABORATORIO", [{ laboratorio: lab }]), "2026-11-26T22:00:00Z", ["Lab Sul · OS 77 · previsão 26/11"]],
  [at("NO_LABORATORIO", [{ laboratorio: lab }]), "2026-11-27T12:00:00Z", ["danger: Lab Sul · OS 77 · previsão 26/11"]],
  [at("MONTAGEM", [{ laboratorio: lab }]), "2026-11-29T12:00:00Z", ["Lab Sul · OS 77 · previsão 26/11"]],
  [at("MONTAGEM", [{ id: "a" }], "gone"), "2026-11-29T12:00:00Z", ["Laboratório a definir", "warn: RETRABALHO"]],
  [
    { ...at("NO_LABORATORIO", [{ id: "a" }]), valorDevolvido: { frame: 289.9 } },
    "2026-11-29T12:00:00Z",
    ["Laboratório a definir", "danger: DEVOLVIDO"],
  ],
  [
    { ...at("NO_LABORATORIO", [{ id: "a" }]), valorTotal: 1400, valorDevolvido: { frame: 420 } },
    "2026-11-29T12:00:00Z",
    ["Laboratório a definir", "warn: DEVOLVIDO EM PARTE"],
  ],
  [
    at("PRONTO_RETIRADA", [{ id: "a", conferencia: { conferidoEm: "2026-11-28T12:00:00Z" } }, { id: "b" }], "a"),
    "2026-11-29T12:00:00Z",
    [
      "Par 1: Laboratório a definir",
      "Par 2: Laboratório a definir",
      "warn: RETRABALHO · Par 1",
      "warn: Sem conferência · Par 2",
    ],
  ],
])("writes the card %#", (order, now, lines) => {
  expect(linhasCartaoLaboratorio(order, now).map(({ texto, tom }) => (tom ? `${tom}: ${texto}` : texto))).toEqual(
    lines,
  );
});

it("new lenses are neither checked nor on time, and the glasses are no longer delivered", () => {
  const par = {
    id: "a",
    laboratorio: { ...lab, enviadoEm: "2026-11-18T12:00:00Z" },
    conferencia: { od: { esferico: -1.38 }, conferidoPor: "Davi", conferidoEm: "2026-11-26T12:00:00Z" },
  };
  const order: PedidoJson = {
    dataHoraEntrega: "2026-11-27T12:00:00Z",
    previsaoEntrega: "2026-11-27T03:00:00Z",
    otica: { pares: [par, { id: "b" }], ocorrencias: [] },
  };
  expect([par, order.otica!.pares![1]!].map(etapaRetrabalho)).toEqual(["NO_LABORATORIO", "MONTAGEM"]);
  aplicaRetrabalho(order, { id: "r", parId: "a", novaEntrega: "2026-12-05T03:00:00Z" });
  expect(order).toMatchObject({
    dataHoraEntrega: null,
    previsaoEntrega: "2026-12-05T03:00:00Z",
    otica: { ocorrencias: [{ id: "r" }] },
  });
  expect(order.otica!.pares![0]).toEqual({
    id: "a",
    laboratorio: { pessoaNome: "Lab Sul", numeroOs: "77", enviadoEm: null, previsao: null },
    conferencia: { od: {}, oe: {} },
  });
});
