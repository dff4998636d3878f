/*
 * Prices the quantities marked as lost in finished returns and reports them under the userId of
 * the return.
 */
import { between } from "../../core/filter.ts";
import { costOf, tellLosses } from "../stock/shared/losses.ts";
import { returns } from "./shared/returns.ts";

// A variation's cost goes before the product's; a line without loss costs 0.
tellLosses("Devolvido sem voltar ao estoque em 28 dias, pelo custo", (context, from, until) =>
  returns(context)
    .list({
      match: { situacao: "FINALIZADA" },
      conditions: between("dataHoraFinalizacao", from, until),
      limit: 0,
    })
    .flatMap(({ userId, produtos = [] }) =>
      produtos.map(({ produtoId, variationProductId, quantidadePerdida = 0 }) => ({
        userId,
        cost: quantidadePerdida && quantidadePerdida * costOf(context, variationProductId || produtoId),
      })),
    ),
);
