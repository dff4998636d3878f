import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";

/** Pseudo field of the filter: sales whose goods or services have no valid note. */
export const LACKS_NOTE = "faltaNota";

const isSold = { operator: "GT", value: "0" } as const;
const isNoted = { operator: "IN", value: "PENDENTE,AUTORIZADA" } as const;
const [hasGoods, hasServices] = ["valorTotalProduto", "valorTotalServico"].map((fieldName) => ({
  fieldName,
  ...isSold,
}));
const [nfce, nfe] = ["nfceSituacao", "nfeSituacao"].map((fieldName) => ({ fieldName, ...isNoted }));
const nfse = { fieldName: "nfseSituacao", operator: "IN", value: "PROCESSANDO,AUTORIZADA" } as const;
const not = <T extends FilterConditionJson>(condition: T): T => ({ ...condition, not: true });

const eitherOf = (...conditions: FilterConditionJson[]): FilterConditionJson[] =>
  conditions.map((condition, index) => ({ ...condition, filterOperator: index ? "OR" : "AND_GROUP" }));

/** Goods without their note, or services without theirs, as alternatives that must all hold. */
const lacking = [
  eitherOf(hasGoods!, hasServices!),
  eitherOf(hasGoods!, not(nfse)),
  ...[nfce!, nfe!].flatMap((note) => [eitherOf(not(note), hasServices!), eitherOf(not(note), not(nfse))]),
].flat();
const complete = [eitherOf(not(hasGoods!), nfce!, nfe!), eitherOf(not(hasServices!), nfse)].flat();

export const orderMeaning = (condition: FilterConditionJson): FilterConditionJson[] =>
  condition.fieldName === LACKS_NOTE ? (condition.value === "false" ? complete : lacking) : [condition];
