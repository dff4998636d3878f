/** Turns a card into a token in the payer's browser: number and code go to the gateway's own service, and nowhere else. */
import type { CheckoutMethodJson } from "#schema/ecommerce/checkout_pb.js";
import { onlyNumber } from "@/core/format/text";
import { settings } from "@/core/settings";

interface CardForm {
  nome: string;
  numero: string;
  codigo: string;
  vencimento: string;
  parcelas: number;
  salvarCartao: boolean;
  /** One that the customer keeps with the gateway: only its code is typed. */
  savedId: string;
  /** The customer wants to type one, whatever is kept. */
  isOther: boolean;
  /** The payment method for which this was filled in. */
  methodId: string;
  token: string;
  lastFourDigits: string;
  brand: string;
  expMonth: number;
  expYear: number;
  deviceId: string;
}

export const emptyCard = (): CardForm => ({
  nome: "",
  numero: "",
  codigo: "",
  vencimento: "",
  parcelas: 1,
  salvarCartao: false,
  savedId: "",
  isOther: false,
  methodId: "",
  token: "",
  lastFourDigits: "",
  brand: "",
  expMonth: 0,
  expYear: 0,
  deviceId: "",
});

export const isCardComplete = ({ nome, numero, codigo, vencimento, savedId }: CardForm): boolean =>
  savedId
    ? /^\d{3,4}$/.test(codigo)
    : Boolean(nome.trim()) &&
      onlyNumber(numero).length >= 13 &&
      /^\d{3,4}$/.test(codigo) &&
      /^(0[1-9]|1[0-2])\/\d{2}$/.test(vencimento);

type Token = Pick<CardForm, "token" | "lastFourDigits" | "brand"> & Partial<Pick<CardForm, "expMonth" | "expYear">>;

/** Without a token nothing is charged, however the service says that it did not take the card. */
function demandToken(token: string | undefined, reason = ""): string {
  if (token) return token;
  throw new Error(
    `O cartão não foi aceito, e nada foi cobrado${reason ? `: ${reason}` : ""}. Confira os dados ou use outro cartão.`,
  );
}

async function post<Answer>(address: string, body: unknown, contentType: string): Promise<Answer> {
  try {
    const answer = await fetch(address, {
      method: "POST",
      headers: { "Content-Type": contentType },
      body: JSON.stringify(body),
    });
    return (await answer.json()) as Answer;
  } catch (failure) {
    throw new Error("O serviço de cartões não respondeu, e nada foi cobrado. Confira a conexão e tente de novo.", {
      cause: failure,
    });
  }
}

/** A company's card with letters in its number is one of 14 characters. */
const documentType = (cpfCnpj: string) => (cpfCnpj.replace(/\W/g, "").length === 14 ? "CNPJ" : "CPF");

async function byMercadoPago(card: CardForm, key: string, cpfCnpj: string): Promise<Token> {
  if (!key) throw new Error("Chave pública do Mercado Pago não configurada");
  const [month = "", year = ""] = card.vencimento.split("/");
  const number = cpfCnpj.replace(/\W/g, "");
  const answer = await post<{
    id?: string;
    message?: string;
    last_four_digits?: string;
    payment_method_id?: string;
    brand?: string;
    expiration_month: number;
    expiration_year: number;
  }>(
    `${settings.mercadoPagoUrl}/v1/card_tokens?public_key=${encodeURIComponent(key)}`,
    card.savedId
      ? { card_id: card.savedId, security_code: card.codigo }
      : {
          card_number: onlyNumber(card.numero),
          cardholder: { name: card.nome, identification: { type: documentType(cpfCnpj), number } },
          security_code: card.codigo,
          expiration_month: month,
          expiration_year: Math.trunc(Number(year)) + 2000,
        },
    "application/json",
  );
  return {
    token: demandToken(answer.id, answer.message),
    lastFourDigits: answer.last_four_digits ?? "",
    brand: answer.payment_method_id || answer.brand || "",
    expMonth: answer.expiration_month,
    expYear: answer.expiration_year,
  };
}

async function byPagarme(card: CardForm, key: string): Promise<Token> {
  if (!key) throw new Error("Chave pública do Pagar.me não configurada");
  const [month = "", year = ""] = card.vencimento.split("/");
  const answer = await post<{ id?: string; message?: string; card?: { last_four_digits?: string; brand?: string } }>(
    `${settings.pagarmeUrl}/core/v5/tokens?appId=${encodeURIComponent(key)}`,
    {
      type: "card",
      card: card.savedId
        ? { id: card.savedId, cvv: card.codigo }
        : {
            number: onlyNumber(card.numero),
            holder_name: card.nome,
            exp_month: month,
            exp_year: year,
            cvv: card.codigo,
          },
    },
    "application/json;charset=UTF-8",
  );
  return {
    token: demandToken(answer.id, answer.message),
    lastFourDigits: answer.card?.last_four_digits ?? "",
    brand: answer.card?.brand ?? "",
    ...(!card.savedId && { expMonth: Number(month), expYear: Number(year) + 2000 }),
  };
}

/** Other gateways take no token: their card is typed on a page of their own. */
export async function tokenize(
  card: CardForm,
  { gateway = "", integrationPublicKey = "" }: CheckoutMethodJson,
  cpfCnpj: string,
): Promise<Token | undefined> {
  if (gateway === "MERCADOPAGO") return byMercadoPago(card, integrationPublicKey, cpfCnpj);
  return gateway === "PAGARME" ? byPagarme(card, integrationPublicKey) : undefined;
}
