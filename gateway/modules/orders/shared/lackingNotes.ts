/** Sales, service orders and months of contracts whose goods or services have no valid note: the filter for them, and the list that offers it. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { CatalogPreset } from "../../../core/catalogs.ts";

/** A pseudo field. */
const LACKS_NOTE = "faltaNota";

const isSold = { operator: "GT", value: "0" } as const;
const isNoted = { operator: "IN", value: "PENDENTE,AUTORIZADA" } as const;
const [hasGoods, hasServices] = ["valorTotalProduto", "valorTotalServico"].map((fieldName) => ({
  fieldName,
  ...isSold,
}));
const [nfce, nfe] = ["nfceSituacao", "nfeSituacao"].map((fieldName) => ({ fieldName, ...isNoted }));
/** Products may be services, too. */
const [hasServiceProducts, hasNoGoods] = ["temProdutoServico", "semMercadoria"].map((fieldName) => ({
  fieldName,
  value: "true",
}));
const nfse = { fieldName: "nfseSituacao", operator: "IN", value: "PROCESSANDO,AUTORIZADA" } as const;
const not = <T extends FilterConditionJson>(condition: T): T => ({ ...condition, not: true });

const eitherOf = (...conditions: FilterConditionJson[]): FilterConditionJson[] =>
  conditions.map((condition, index) => ({ ...condition, filterOperator: index ? "OR" : "AND_GROUP" }));

/** Goods without their note, or services without theirs, as alternatives that must all hold. */
const lacking = [
  eitherOf(hasGoods!, hasServices!),
  eitherOf(hasGoods!, not(nfse)),
  eitherOf(not(hasNoGoods!), not(nfse)),
  ...[nfce!, nfe!].flatMap((note) => [
    eitherOf(not(note), hasServices!, hasServiceProducts!),
    eitherOf(not(note), not(nfse)),
  ]),
].flat();
const complete = [
  eitherOf(not(hasGoods!), hasNoGoods!, nfce!, nfe!),
  eitherOf(not(hasServices!), nfse),
  eitherOf(not(hasServiceProducts!), nfse),
].flat();

export const orderMeaning = (condition: FilterConditionJson): FilterConditionJson[] =>
  condition.fieldName === LACKS_NOTE ? (condition.value === "false" ? complete : lacking) : [condition];

export const lacksNote: FilterFieldJson = {
  fieldName: LACKS_NOTE,
  label: "Falta nota",
  fieldType: "BOOLEAN",
  operator: "EQUALS",
};

export const closedIn = (period: string): FilterFieldJson[] => [
  { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "FECHADO" },
  { fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "BETWEEN", value: period },
];

export const withoutNote: CatalogPreset = {
  id: "withoutNote",
  // What is billed once a month, such as to an insurer, gets its note in the next one: also what was sold on the first day.
  name: "Sem nota em 3 meses",
  conditions: [
    ...closedIn("last3months"),
    { fieldName: LACKS_NOTE, fieldType: "BOOLEAN", operator: "EQUALS", value: "true" },
  ],
  isOffered: (context) => Boolean(context.records(ConfigSchema).find(context.orgId)?.dfe?.certificado?.validade),
};
