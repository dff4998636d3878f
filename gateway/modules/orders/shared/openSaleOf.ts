import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { type Cents, toCents } from "../../../../src/core/money/money.ts";
import { documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "./orders.ts";

/** In more parts nobody pays what waits for its day, such as a feast. */
const MOST_PARTS = 12;

/**
 * Whether a debt may be what the document asks for, or a part of it: one of equal instalments, or a deposit, which is paid by the day for which it
 * waits. Firms with an order open each week owe other things beside it.
 */
const asksFor =
  (amount: Cents, due: Day) =>
  ({ divida, contract, previsaoEntrega }: PedidoJson): boolean => {
    const owed = toCents(divida);
    if (amount === owed) return true;
    if (contract || amount > owed || amount * MOST_PARTS < owed) return false;
    const parts = Math.round(owed / amount);
    const isShare = Math.abs(owed - parts * amount) < parts;
    return isShare || Boolean(previsaoEntrega && due <= dayOf(previsaoEntrega));
  };

const openDocuments = (context: Context, pessoaId: string): PedidoJson[] =>
  orders(context).list({ match: { situacao: "PENDENTE", "pessoa.id": pessoaId } });

/** A sale that is not closed yet and asks for this amount, or for more, so that it is a deposit or instalment. A contract's month has no parts. */
export const openSaleOf = (context: Context, pessoaId: string, amount: Cents, due: Day): PedidoJson | undefined =>
  openDocuments(context, pessoaId).find((one) => !documentType(one.tipo).isOffer && asksFor(amount, due)(one));

/** A quote for a day to come, such as a feast, of which it may be the deposit: the order that is made of it will ask for all. */
export const quoteAhead = (context: Context, pessoaId: string, amount: Cents, due: Day): PedidoJson | undefined =>
  openDocuments(context, pessoaId).find(
    (one) =>
      documentType(one.tipo).isOffer &&
      (one.previsaoEntrega ?? "") > new Date().toISOString() &&
      asksFor(amount, due)(one),
  );
