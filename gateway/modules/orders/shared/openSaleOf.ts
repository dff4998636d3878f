import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { type Cents, toCents } from "../../../../src/core/money/money.ts";
import { documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "./orders.ts";

/** In more parts nobody pays what waits for its day, such as a feast. */
const MOST_PARTS = 12;

/** A sale that is not closed yet and asks for this amount, or for more, so that it is a deposit or instalment. A contract's month has no parts. */
export const openSaleOf = (context: Context, pessoaId: string, amount: Cents): PedidoJson | undefined =>
  orders(context)
    .list({ match: { situacao: "PENDENTE", "pessoa.id": pessoaId } })
    .find(({ tipo, divida, contract }) => {
      const owed = toCents(divida);
      const isPart = !contract && amount < owed && amount * MOST_PARTS >= owed;
      return !documentType(tipo).isOffer && (isPart || amount === owed);
    });
