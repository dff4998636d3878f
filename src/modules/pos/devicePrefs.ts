/** What this machine does at the counter. It stays with the machine, whoever sells at it. */

function read(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function write(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // Without storage it holds until the page is closed.
  }
}

export type ReceiptChoice = "sim" | "nao" | "empresa";

export const receiptChoices = [
  { value: "empresa", text: "Como a empresa" },
  { value: "sim", text: "Imprimir sempre" },
  { value: "nao", text: "Não imprimir" },
];

export const readReceiptChoice = (): ReceiptChoice => {
  const stored = read("pdv_imprime_cupom");
  return stored === "sim" || stored === "nao" ? stored : "empresa";
};
export const keepReceiptChoice = (choice: ReceiptChoice): void => write("pdv_imprime_cupom", choice);

/** The company prints by itself when its receipts are rolls. */
export const printsReceipt = (choice: ReceiptChoice, impressaoPadrao = ""): boolean =>
  choice === "sim" || (choice === "empresa" && impressaoPadrao === "bobina");

const lastSaleKey = (org: string) => `pdv_ultima_venda_${org}`;
export const readLastSale = (org: string): string => read(lastSaleKey(org)) ?? "";
export const keepLastSale = (org: string, id: string): void => write(lastSaleKey(org), id);

export const isOn = (key: "pdv_sempreUsarDialogMesas" | "pdv_dica_impressao_direta_ocultar"): boolean => read(key) === "true";
