import { expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { mostraEmissaoNf } from "./noteIssue";

it("offers the note of the next stage of a work whose first one is noted", () => {
  const order: PedidoJson = {
    ...{ id: "1", tipo: "os", situacao: "PENDENTE", nfseId: "n1", nfseSituacao: "AUTORIZADA" },
    servicos: ["s1", "s2"].map((id) => ({ id, total: 100 })),
  };
  expect(mostraEmissaoNf({ ...order, linhasComNota: ["s1"] })).toBe(true);
  expect(mostraEmissaoNf({ ...order, linhasComNota: ["s1", "s2"] })).toBe(false);
  expect(mostraEmissaoNf(order)).toBe(false);
});
