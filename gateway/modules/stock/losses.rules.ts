import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { isStanding, sourcesWhere } from "../../../src/modules/stock/shared/sources.ts";
import { between } from "../../core/filter.ts";
import { costOf, tellLosses } from "./shared/losses.ts";

/** Sources of goods that leave without somebody who gets or uses them. */
const WRITTEN_OFF = ["AJUSTE", "MANUAL", "VENCIMENTO", "CORRECAO"];

/**
 * Who counts one shelf too low and the next one too high on the same day has lost nothing, nor has who puts his own count right, or carries
 * goods to another place.
 */
tellLosses("Baixas, perdas e contagens a menos em 28 dias, pelo custo", (context, from, until) => {
  const moved = context
    .records(MovimentoEstoqueSchema)
    .parts(
      [
        "createdAt",
        "custoUnitario",
        "estoqueId",
        "estornadoPorId",
        "estornoDeId",
        "origem",
        "produtoId",
        "quantidade",
        "tipo",
        "userId",
      ],
      {
        conditions: [
          ...between("createdAt", from, until),
          { fieldName: "origem", operator: "IN", value: WRITTEN_OFF.join() },
        ],
      },
    );
  // Nobody counts what is in a place out of use: goods that came there are not found.
  const places = context.records(EstoqueSchema).list({ limit: 0 });
  const counted = new Set(places.flatMap(({ id, situacao }) => (situacao === "ESTOQUE_SITUACAO_INATIVO" ? [] : id!)));
  const all = [...moved].filter(isStanding);
  const keyOf = ({ createdAt = "", produtoId, userId }: MovimentoEstoqueJson) =>
    `${userId} ${produtoId} ${dayOf(createdAt)}`;
  // Bought goods come by hand as well, but into the place from which none were carried.
  const left = Map.groupBy(
    all.filter(({ origem, tipo }) => origem === "MANUAL" && tipo === "SAIDA"),
    keyOf,
  );
  const isCarried = (one: MovimentoEstoqueJson) =>
    left
      .get(keyOf(one))
      ?.some(({ estoqueId, quantidade }) => estoqueId !== one.estoqueId && quantidade === one.quantidade);
  const standing = all.filter(
    (one) => one.tipo === "SAIDA" || (counted.has(one.estoqueId ?? "") && (one.origem !== "MANUAL" || isCarried(one))),
  );
  return [...Map.groupBy(standing, keyOf).values()].map((own) => {
    const gone = own.reduce(
      (total, { quantidade = 0, tipo }) => total + (tipo === "SAIDA" ? quantidade : -quantidade),
      0,
    );
    const { userId, produtoId = "", custoUnitario = 0 } = own.findLast(({ tipo }) => tipo === "SAIDA") ?? {};
    if (gone <= 0) return { userId, cost: 0 };
    return { userId, cost: gone * costOf(context, produtoId, custoUnitario) };
  });
});

/**
 * An entry that is taken back on a later day may have been sold or counted since. Entered again on that day, it was only corrected; and of
 * two like it on one day, one was a mistake.
 */
tellLosses("Entradas desfeitas em outro dia, em 28 dias, pelo custo", (context, from, until) => {
  const movements = context.records(MovimentoEstoqueSchema);
  const moved = movements.list({
    match: { origem: sourcesWhere("isPurchase") },
    conditions: between("createdAt", from, until),
    limit: 0,
  });
  const keyOf = ({ createdAt = "", produtoId }: MovimentoEstoqueJson) => `${produtoId} ${dayOf(createdAt)}`;
  const entered = Map.groupBy(
    moved.filter((one) => one.tipo === "ENTRADA" && isStanding(one)),
    keyOf,
  );
  const isLate = ({ createdAt = "", estornoDeId = "", quantidade, tipo }: MovimentoEstoqueJson): boolean => {
    const entry = tipo === "SAIDA" && estornoDeId ? movements.find(estornoDeId) : undefined;
    if (!entry || dayOf(entry.createdAt!) === dayOf(createdAt)) return false;
    return !entered.get(keyOf(entry))?.some((other) => other.quantidade === quantidade);
  };
  return [...Map.groupBy(moved.filter(isLate), keyOf)].map(([key, own]) => {
    const quantityOf = (all: readonly MovimentoEstoqueJson[] = []) =>
      all.reduce((total, { quantidade = 0 }) => total + quantidade, 0);
    const { custoUnitario, produtoId, userId } = own[0]!;
    const lost = Math.max(0, quantityOf(own) - quantityOf(entered.get(key)));
    return { userId, cost: lost * costOf(context, produtoId, custoUnitario) };
  });
});
