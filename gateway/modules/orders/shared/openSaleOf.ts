import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { type Cents, toCents } from "../../../../src/core/money/money.ts";
import { documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "./orders.ts";

/** In more parts nobody pays what waits for its day, such as a feast. */
const MOST_PARTS = 12;

/**
 * A sale that is not closed yet, or a month of a contract, that asks for just this amount. A sale may also ask for it several times: in
 * instalments until its day.
 */
export const openSaleOf = (context: Context, pessoaId: string, amount: Cents): PedidoJson | undefined =>
  orders(context)
    .list({ match: { situacao: "PENDENTE", "pessoa.id": pessoaId } })
    .find(({ tipo, divida, contract }) => {
      const owed = toCents(divida);
      const parts = contract ? 1 : Math.round(owed / amount);
      return !documentType(tipo).isOffer && parts && parts <= MOST_PARTS && Math.abs(owed - parts * amount) < parts;
    });
