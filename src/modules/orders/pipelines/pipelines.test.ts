import { describe, expect, it } from "vitest";
import type { EditedStage } from "@/modules/orders/AcompanhamentoService";
import { editedRule, storedRule } from "@/modules/orders/shared/stageRules";
import { modelosPipeline, segmentos } from "./modelosPipeline";
import { noticesOf, outcomeOf } from "./noticeAccounts";
import { moveStage, stageKeys, targetsOf } from "./stageList";

const rule = (more = {}) => ({
  ...editedRule({}),
  avisaCliente: true,
  mensagem: "vendas.pedido.pronto",
  porEmail: true,
  porWhatsapp: true,
  ...more,
});
const keys = (type: string, more?: object) =>
  noticesOf({ type, etapas: [{ regras: [rule(more)] }] }).map(({ key }) => key);

it("the actions of a rule come back as they were", () => {
  const actions = [
    { type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_WHATSAPP"] },
    { type: "NOTIFY", onlySeller: true },
    { type: "MOVE", stageId: "b" },
  ];
  expect(storedRule(editedRule({ id: "1", trigger: "ON_ENTER", actions }))).toEqual({
    id: "1",
    trigger: "ON_ENTER",
    actions,
  });
});

describe("notices whose account is looked up", () => {
  it.each([
    ["ORDER", {}, ["vendas.pedido.pronto|porEmail", "vendas.pedido.pronto|porWhatsapp"]],
    ["ORDER", { mensagem: "", porEmail: false }, ["vendas.pedido.confirmado|porWhatsapp"]],
    ["ORDER", { avisaCliente: false }, []],
    ["QUOTE", {}, []],
  ])("%s %j", (type, more, expected) => expect(keys(type, more)).toEqual(expected));

  it.each([
    [true, "", [], /Nenhuma conta/],
    [true, "", [{ id: "a", name: "Loja" }], /por Loja/],
    [true, "gone", [{ id: "a", name: "Loja" }], /desconectada/],
    [false, "", [], /e-mail do sistema/],
  ])("whatsapp %s, account %j of %j", (isWhatsapp, id, accounts, text) =>
    expect(outcomeOf(isWhatsapp, id, accounts).text).toMatch(text),
  );
});

it("stages keep their keys while they are sorted, and lead only to other saved ones", () => {
  const stages: EditedStage[] = [{ id: "a" }, { id: "" }, { id: "" }, { id: "b" }];
  const keyOf = stageKeys();
  expect(stages.map(keyOf)).toEqual(["a", "nova-1", "nova-2", "b"]);
  moveStage(stages, 1, 2);
  moveStage(stages, 3, 1);
  expect(stages.map(keyOf)).toEqual(["a", "nova-2", "b", "nova-1"]);
  expect(targetsOf(stages[0]!, stages).map(({ id }) => id)).toEqual(["b"]);
});

it("each line of business has its models", () => {
  for (const { key } of segmentos.slice(1))
    expect(
      modelosPipeline.some(({ segmento }) => segmento === key),
      key,
    ).toBe(true);
});
