import { expect, it } from "vitest";
import { bannerOf, hintOf, reasonsOf } from "./approvalState";
import { movedTo } from "./itemOrder";
import { termsOf } from "./shared/limits";

const limits = { desconto: 10, abaixo: 10, acima: 0 };
const line = { id: "1", valorSubtotal: 300, descontoValor: 60, valorUnitario: 80, valorUnitarioOriginal: 100 };
const order = { produtos: [line, { id: "2", valorSubtotal: 10 }], valorSubtotal: 310 };

it("says why an item needs a release", () => {
  const reasons = reasonsOf(line, order, limits);
  expect(reasons).toEqual([
    "Desconto de 20% acima do limite de 10%",
    "Preço 20% abaixo da tabela, fora da variação permitida",
  ]);
  expect(hintOf(reasons, "recusado", order, { refused: { approverName: "Helena" } }, false)).toMatch(
    /; Preço .*, liberação recusada por Helena\.$/,
  );
  const quoted = { ...order, liberacao: { userName: "Orçamento Nº 7" } };
  expect(hintOf(reasons, "liberado", quoted, {}, false)).toContain("liberado por Orçamento Nº 7.");
  expect(reasonsOf(order.produtos[1]!, order, limits)).toEqual([]);
});

it("puts the state of the whole document into one banner", () => {
  expect(bannerOf({ produtos: [] }, limits, {}, false)).toBeUndefined();
  expect(bannerOf(order, limits, {}, false)).toMatchObject({
    type: "warning",
    title: "Desconto acima do limite e preço fora da variação permitida",
    canAsk: true,
  });
  expect(
    bannerOf({ ...order, liberacaoRecusada: true }, limits, { refused: { approverName: "Helena" } }, false)!.text,
  ).toBe("por Helena. Corrija os descontos ou os preços e peça de novo.");
  expect(bannerOf(order, limits, { pending: {} }, false)).toMatchObject({
    title: "Aguardando liberação",
    canAsk: false,
  });
  expect(
    bannerOf({ ...order, liberacao: termsOf(order) }, limits, { granted: { approverName: "Helena" } }, false),
  ).toMatchObject({ type: "success" });
});

it("moves an item to any place", () => {
  expect([movedTo(["a", "b", "c"], "a", 3), movedTo(["a", "b", "c"], "c", 0), movedTo(["a", "b"], "a", 9)]).toEqual([
    ["b", "c", "a"],
    ["c", "a", "b"],
    ["b", "a"],
  ]);
});
