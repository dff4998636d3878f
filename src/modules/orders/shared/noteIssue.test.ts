// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { useAppStore } from "@/core/stores/app";
import { mostraEmissaoNf, whyNoNote } from "./noteIssue";

function may(...permissions: string[]) {
  setActivePinia(createPinia());
  vi.spyOn(useAppStore(), "hasPermission").mockImplementation((key) => permissions.includes(key));
}

it("offers the note of the next stage of a work whose first one is noted", () => {
  may("fiscal.nfse.cria");
  const order: PedidoJson = {
    ...{ id: "1", tipo: "os", situacao: "PENDENTE", nfseId: "n1", nfseSituacao: "AUTORIZADA" },
    servicos: ["s1", "s2"].map((id) => ({ id, total: 100 })),
  };
  expect(mostraEmissaoNf({ ...order, linhasComNota: ["s1"] })).toBe(true);
  expect(mostraEmissaoNf({ ...order, linhasComNota: ["s1", "s2"] })).toBe(false);
  expect(mostraEmissaoNf({ ...order, linhasComNota: ["s1", "s2"], servicosSemNota: 50 })).toBe(true);
  expect(mostraEmissaoNf(order)).toBe(false);
});

it("offers a note only to who may issue one of what was sold", () => {
  may("fiscal.nfce.cria");
  const order: PedidoJson = { id: "1", tipo: "ped", situacao: "FECHADO", servicos: [{ id: "s1", total: 100 }] };
  expect(mostraEmissaoNf(order)).toBe(false);
  expect(mostraEmissaoNf({ ...order, produtos: [{ id: "p1" }] })).toBe(true);
});

it("offers the note of a bath alone, once the shampoo sold with it has its own", () => {
  const order: PedidoJson = {
    ...{ id: "1", tipo: "ped", situacao: "FECHADO", produtos: [{ id: "p1" }], servicos: [{ id: "s1", total: 90 }] },
    ...{ nfceId: "n1", nfceNumero: 24, nfceSituacao: "AUTORIZADA" },
  };
  const reasons = (changes: PedidoJson = {}) =>
    (["nfe", "nfce", "nfse"] as const).map((kind) => whyNoNote({ ...order, ...changes }, kind));
  const reprint = 'O pedido já tem a NFC-e 24: nela, use "NF-e de reimpressão"';
  expect(reasons()).toEqual([reprint, "O pedido já tem a NFC-e 24", ""]);
  expect(reasons({ nfceSituacao: "CANCELADA" })).toEqual(["", "", ""]);
  const both = { nfseId: "n2", nfseNumero: "9", nfseSituacao: "AUTORIZADA" };
  expect(reasons(both)[2]).toBe("O pedido já tem a NFS-e 9");
});
