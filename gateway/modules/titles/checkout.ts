/** Online payments: a page with the current debt, a Pix code and a boleto. Each is found by a random key. */
import { randomInt } from "node:crypto";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { freeFieldOf, makeBoleto } from "../../../src/core/brazil/boleto.ts";
import { amountOfPix, pixCode } from "../../../src/core/brazil/pix.ts";
import { companyName } from "../../../src/core/config/companyName.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { publicAddress } from "../../core/pages.ts";
import type { Store } from "../../core/store.ts";
import { bookPayment, canBePaid, keepTitle, titles, toPay } from "./shared/titles.ts";

const KEYS = "gateway.CheckoutKey";
const SIGNS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
export const PAY_PATH = "/pagar";
export const BANK_PATH = "/banco";

/** 25 signs, the longest id that a Pix charge allows, so that page and Pix share one key. */
const newKey = () => Array.from({ length: 25 }, () => SIGNS[randomInt(SIGNS.length)]).join("");

const remember = ({ store, orgId }: Context, key: string, titleId: string) =>
  store.put(KEYS, "", { id: key, data: { orgId, titleId } });
export const keyIn = (address = ""): string => /[?&]conta=([A-Za-z0-9]{25})/.exec(address)?.[1] ?? "";

/** The title with the address of its payment page, which is created if it is missing. */
export function withCheckout(context: Context, title: ContasJson): ContasJson {
  if (title.checkoutUrl) return title;
  const key = newKey();
  return context.transaction(() => {
    remember(context, key, title.id!);
    return keepTitle(context, { ...title, checkoutUrl: publicAddress(`${PAY_PATH}?conta=${key}`) }, title);
  });
}

interface OpenCharge {
  context: Context;
  title: ContasJson;
}

/** Finds the title of a page key, a Pix code or a boleto line. A Pix code over another amount than is owed today is no longer valid. */
export function findCharge(store: Store, code: string): OpenCharge | undefined {
  const digits = onlyNumber(code);
  const key = /0525([A-Za-z0-9]{25})/.exec(code)?.[1] ?? (/^[A-Za-z0-9]{25}$/.test(code.trim()) ? code.trim() : "");
  const isBoleto = !key && digits.length === 47;
  const known = store.get(KEYS, "", isBoleto ? digits : key)?.data as { orgId: string; titleId: string } | undefined;
  if (!known) return undefined;
  const context = new Context(store, { orgId: known.orgId });
  const title = titles(context).find(known.titleId);
  if (!title || (isBoleto && onlyNumber(title.boletoLinhaDigitavel) !== digits)) return undefined;
  // Refuse the link of a former debtor.
  if (key && title.situacao === "PENDENTE" && keyIn(title.checkoutUrl) !== key) return undefined;
  const asked = amountOfPix(code.trim());
  if (asked && title.situacao === "PENDENTE" && canBePaid(title) && asked !== toPay(title)) return undefined;
  return { context, title };
}

/** By which customers pay what they owe: the oldest with a key, so that a copy for another account doesn't take over by its name. */
function usualPix(context: Context): PaymentMethodJson | undefined {
  const all = context
    .records(PaymentMethodSchema)
    .list({ match: { tipoPagamento: "PIX" }, orderBy: [{ fieldName: "createdAt" }] });
  return all.find(({ integration }) => integration?.gatewayPix?.chavePix) ?? all[0];
}

export function pixOf(context: Context, title: ContasJson): string {
  const org = context.orgs.find(context.orgId);
  const key = usualPix(context)?.integration?.gatewayPix?.chavePix || onlyCpfCnpj(org?.cpfCnpj);
  return pixCode({
    key,
    merchant: companyName(org),
    city: org?.endCidade || "BELO HORIZONTE",
    amount: toPay(title),
    txid: keyIn(title.checkoutUrl),
  });
}

/** Simulates a payment at the customer's bank, always of the whole debt. A second one is refused, since the title is settled. */
export function payAtBank({ context, title }: OpenCharge, way: "BOLETO" | "PIX"): ContasJson {
  const days = title.diasPagamentoAposVencimento ?? 0;
  const last = title.vencimento && days > 0 ? addDays(dayOf(title.vencimento), days) : undefined;
  if (last && today() > last) throw invalid("O prazo para pagar esta cobrança terminou. Fale com a empresa.");
  // Refuse titles without an exchange rate, since banks only take reais.
  toPay(title);
  const method =
    (way === "BOLETO" &&
      title.boletoFormaPagamentoId &&
      context.records(PaymentMethodSchema).find(title.boletoFormaPagamentoId)) ||
    (way === "PIX" ? usualPix(context) : context.records(PaymentMethodSchema).first({ match: { tipoPagamento: way } }));
  const { title: paid } = bookPayment(context, title.id!, {
    situacao: "EFETIVADO",
    formaPagamentoId: method?.id,
    tipoPagamento: way,
    formaPagamentoNome: way === "PIX" ? "Pix" : "Boleto",
  });
  return paid;
}

// --- Boletos

const BANK = "001";

/** The boleto's line, and the data for the bank, for a title and its payment method. */
export function boletoOf(title: ContasJson, agreement = "", wallet = "") {
  const free = freeFieldOf(agreement, String(title.numero), wallet);
  // The boleto of an overdue title is due today, with the current debt.
  const due = dayOf(title.vencimento!);
  const day = due < today() ? today() : due;
  return { ...makeBoleto(BANK, day, toPay(title, day), free), day };
}

export function keepBoleto(
  context: Context,
  title: ContasJson,
  boleto: { line: string; day: string },
  terms: ContasJson,
): ContasJson {
  return context.transaction(() => {
    const ready = withCheckout(context, title);
    remember(context, onlyNumber(boleto.line), title.id!);
    return keepTitle(
      context,
      {
        ...ready,
        ...terms,
        boletoLinhaDigitavel: boleto.line,
        boletoVencimento: startOf(boleto.day),
        boletoUrl: `${ready.checkoutUrl}#boleto`,
      },
      ready,
    );
  });
}
