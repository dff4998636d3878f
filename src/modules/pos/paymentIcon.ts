const icons: [RegExp, string][] = [
  [/dinheiro/, "ri-money-dollar-box-line"],
  [/cr[eé]dito|d[eé]bito/, "ri-bank-card-line"],
  [/pix/, "ri-pix-line"],
  [/transfer[eê]ncia/, "ri-bank-line"],
  [/boleto/, "ri-barcode-line"],
  [/cheque/, "ri-file-text-line"],
];

/** The icon for a payment method, by words in its name; the first match counts. */
export const paymentIcon = (name = ""): string =>
  icons.find(([pattern]) => pattern.test(name.toLowerCase()))?.[1] ?? "ri-cash-line";
