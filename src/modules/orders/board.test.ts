/*
 * Checks how the board sorts orders into columns, which pipeline it picks for certain stage codes,
 * and which conditions it sends to find its documents. The fixtures are two small pipelines and
 * orders that carry little more than a stage id. The helper `shown` reduces each column to its
 * title and count, so that one list of texts proves both order and content.
 */
import { describe, expect, it } from "vitest";
import { boardColumns, boardParameters, deliveredToday, pipelinesOf } from "./board";

/**
 * Stage "b" has no active flag and so is out of use; only "c" has a code.
 */
const pipeline = {
  id: "p",
  etapas: [
    { id: "a", name: "Novo", active: true },
    { id: "b", name: "Pausa" },
    { id: "c", name: "Montagem", code: "MONTAGEM", active: true },
  ],
};
const other = { id: "q", etapas: [{ id: "x", name: "Outra", active: true }] };
const order = (id: string, stage?: string) => ({ id, acompanhamento: stage ? { id: stage } : undefined });
const shown = (orders: object[], codes?: string[]) =>
  boardColumns(pipeline, [pipeline, other], orders, codes).map(({ title, items }) => `${title} ${items.length}`);

describe("columns", () => {
  // Order 2 has no stage and the stage of order 3 is in no pipeline, which makes the two under
  // "Sem etapa". Order 4 stands in "x" of the other pipeline, a known stage, and so appears
  // nowhere here.
  it("follow the pipeline; what has lost its stage comes first, what stands in another pipeline stays there", () =>
    expect(shown([order("1", "a"), order("2"), order("3", "gone"), order("4", "x")])).toEqual([
      "Sem etapa 2",
      "Novo 1",
      "Montagem 0",
    ]));
  it("a stage out of use shows while documents stand in it", () =>
    expect(shown([order("1", "b")])).toEqual(["Novo 0", "Pausa 1", "Montagem 0"]));
  // Order 1 stands in a known stage, so it does not count as lost although its column is left out.
  it("can be limited to the stages of one kind of work", () =>
    expect(shown([order("1", "a")], ["MONTAGEM"])).toEqual(["Montagem 0"]));
});

it("a board of certain stages stands on the pipeline that has them, not on one that only ends alike", () => {
  const stages = (id: string, ...codes: string[]) => ({ id, etapas: codes.map((code) => ({ code, active: true })) });
  // "sales" has one of the two codes and "lab" has both. One match is too few when two codes are
  // asked for, so "sales" alone gives nothing.
  const all = [stages("sales", "", "ENTREGUE"), stages("lab", "MONTAGEM", "ENTREGUE")];
  expect(pipelinesOf(all, ["MONTAGEM", "ENTREGUE"]).map(({ id }) => id)).toEqual(["lab"]);
  expect(pipelinesOf(all.slice(0, 1), ["MONTAGEM", "ENTREGUE"])).toEqual([]);
  expect(pipelinesOf(all)).toHaveLength(2);
});

describe("what is asked for", () => {
  const fields = (search: Record<string, unknown>) =>
    (boardParameters(search, false).conditions as { fieldName: string }[]).map(({ fieldName }) => fieldName);
  it("open work, unless the user asks for something else; his own search stays as it is", () => {
    const search = {
      conditions: [{ fieldName: "situacao", value: "CANCELADO" }],
      orConditions: [{ fieldName: "a" }, { fieldName: "b" }],
    };
    expect(fields({})).toEqual(["situacao"]);
    // The user's own condition on the situation keeps the default one from being added.
    expect(fields(search)).toHaveLength(1);
    const { orConditions } = boardParameters(search, false) as { orConditions: { filterOperator?: string }[] };
    // Three groups of two: the user's alternatives, the day of delivery, and the sales at the
    // counter. Only the first condition of each later group carries the mark that joins it to the
    // group before.
    expect(orConditions.map(({ filterOperator }) => filterOperator)).toEqual([
      undefined,
      undefined,
      "AND_GROUP",
      undefined,
      "AND_GROUP",
      undefined,
    ]);
    // The caller's search must not grow, or each further request would add the groups again.
    expect(search.orConditions).toHaveLength(2);
  });

  it("no documents that would have no column", () => {
    const { conditions } = boardParameters({}, false, ["MONTAGEM", "ENTREGUE"]);
    expect(conditions).toContainEqual({ fieldName: "acompanhamento.code", operator: "IN", value: "MONTAGEM,ENTREGUE" });
  });

  it("deliveries of today name the stages in one condition, or are not asked for", () => {
    // A stage without the code "ENTREGUE" leaves no id to ask for, so there is no request at all.
    expect(deliveredToday({}, [{ id: "a" }])).toBeUndefined();
    expect(
      deliveredToday({ conditions: [] }, [
        { id: "a", code: "ENTREGUE" },
        { id: "b", code: "ENTREGUE" },
      ])!.conditions,
    ).toMatchObject([
      { fieldName: "acompanhamento.id", operator: "IN", value: "a,b" },
      { fieldName: "dataHoraEntrega", fieldType: "DATE", operator: "GTE" },
    ]);
  });
});
