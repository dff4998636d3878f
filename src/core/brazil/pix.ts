import { getPixPayloadInfo } from "@brazilian-utils/brazilian-utils/get-pix-payload-info";
import { generatePixPayload } from "@brazilian-utils/brazilian-utils/generate-pix-payload";
import { type Cents, fromCents, toCents } from "../money/money.ts";

interface PixCharge {
  key: string;
  merchant: string;
  city: string;
  amount: Cents;
  /** Identifier of the payment: up to 25 letters and digits. */
  txid: string;
}

/** The text behind a Pix QR code, which is also what people copy and paste; nothing if the key is none. */
export const pixCode = ({ key, merchant, city, amount, txid }: PixCharge): string =>
  generatePixPayload({ key, merchantName: merchant, merchantCity: city, amount: fromCents(amount), txid }) ?? "";

/** Amount of a Pix code; nothing if the text is no such code, or leaves the amount to the payer. */
export const amountOfPix = (code: string): Cents | undefined => {
  const amount = getPixPayloadInfo(code)?.amount;
  return amount ? toCents(amount) : undefined;
};
