import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { between } from "../../core/filter.ts";
import { tellLosses } from "./shared/losses.ts";

/** Sources of goods that leave without somebody who gets or uses them. */
const WRITTEN_OFF = ["AJUSTE", "MANUAL", "VENCIMENTO", "CORRECAO"];

/** Who counts one shelf too low and the next one too high on the same day has lost nothing, nor has who puts his own count right. */
tellLosses("Baixas, perdas e contagens a menos em 28 dias, pelo custo", (context, from, until) => {
  const moved = context
    .records(MovimentoEstoqueSchema)
    .parts(
      [
        "createdAt",
        "custoUnitario",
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
  const standing = [...moved].filter(
    ({ estornadoPorId, estornoDeId, origem, tipo }) =>
      !estornadoPorId && !estornoDeId && (tipo === "SAIDA" || origem !== "MANUAL"),
  );
  return [
    ...Map.groupBy(
      standing,
      ({ createdAt = "", produtoId, userId }) => `${userId} ${produtoId} ${dayOf(createdAt)}`,
    ).values(),
  ].map((own) => {
    const gone = own.reduce(
      (total, { quantidade = 0, tipo }) => total + (tipo === "SAIDA" ? quantidade : -quantidade),
      0,
    );
    const { userId, custoUnitario = 0 } = own.findLast(({ tipo }) => tipo === "SAIDA") ?? {};
    return { userId, cost: Math.max(0, gone) * custoUnitario };
  });
});
