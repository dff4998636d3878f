import { generatePixPayload } from "@brazilian-utils/brazilian-utils/generate-pix-payload";
import { type Cents, fromCents } from "../money/money.ts";

export interface PixCharge {
  key: string;
  merchant: string;
  city: string;
  amount: Cents;
  /** Up to 25 letters and digits, by which the payment is found again. */
  txid: string;
}

/** The text behind a Pix QR code, which is also what people copy and paste; nothing if the key is none. */
export const pixCode = ({ key, merchant, city, amount, txid }: PixCharge): string =>
  generatePixPayload({ key, merchantName: merchant, merchantCity: city, amount: fromCents(amount), txid }) ?? "";
