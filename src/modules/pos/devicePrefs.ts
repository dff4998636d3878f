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

type ReceiptChoice = "sim" | "nao" | "empresa";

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

/** Whether to print a receipt. "empresa" prints where the company's default is a roll printer. */
export const printsReceipt = (choice: ReceiptChoice, impressaoPadrao = ""): boolean =>
  choice === "sim" || (choice === "empresa" && impressaoPadrao === "bobina");

const chaveUltimaVenda = (org: string) => `pdv_ultima_venda_${org}`;
export const readLastSale = (org: string): string => read(chaveUltimaVenda(org)) ?? "";
export const keepLastSale = (org: string, id: string): void => write(chaveUltimaVenda(org), id);

/** The sale that this tab is working on: a page that is loaded again goes on with it. */
const openSaleKey = (org: string) => `pdv_venda_aberta_${org}`;
export function keepOpenSale(org: string, id: string): void {
  try {
    if (id) sessionStorage.setItem(openSaleKey(org), id);
    else sessionStorage.removeItem(openSaleKey(org));
  } catch {
    // Without storage the sale waits in the list of open ones.
  }
}
export function readOpenSale(org: string): string {
  try {
    return sessionStorage.getItem(openSaleKey(org)) ?? "";
  } catch {
    return "";
  }
}

/** Products on cards: each way of selling has its own choice. */
const quickAddKeys = {
  "": "pdv_mostrarQuickAdd",
  consumption_card: "consumo_mostrarQuickAdd",
  table: "mesa_mostrarQuickAdd",
};
const quickAddKey = (type: string) => quickAddKeys[type as keyof typeof quickAddKeys] ?? quickAddKeys.table;
export const showsQuickAdd = (type: string): boolean => read(quickAddKey(type)) === "true";
export const keepQuickAdd = (type: string, isShown: boolean): void => write(quickAddKey(type), String(isShown));

const TABLE_DIALOG_KEY = "pdv_sempreUsarDialogMesas";
export const usesTableDialog = (): boolean => read(TABLE_DIALOG_KEY) === "true";
export const keepTableDialog = (isUsed: boolean): void => write(TABLE_DIALOG_KEY, String(isUsed));

/** The nozzles have the whole screen, and the sale opens over them. */
const FORECOURT_DIALOG_KEY = "pdv_sempreUsarDialogPista";
export const usesForecourtDialog = (): boolean => read(FORECOURT_DIALOG_KEY) === "true";
export const keepForecourtDialog = (isUsed: boolean): void => write(FORECOURT_DIALOG_KEY, String(isUsed));

const TIP_KEY = "pdv_dica_impressao_direta_ocultar";
export const hidesPrintTip = (): boolean => read(TIP_KEY) === "true";
export const hidePrintTip = (): void => write(TIP_KEY, "true");
