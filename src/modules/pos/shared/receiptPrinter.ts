/** The Bluetooth receipt printer of this machine; its bytes go through the connector. */
import { CorvaneService } from "@/core/connector/CorvaneService";

interface ReceiptPrinter {
  endereco: string;
  nome: string;
  /** 48 on paper of 80 mm, 32 on 58 mm. */
  colunas: number;
}

export const paperSizes = [
  { value: 48, text: "80 mm" },
  { value: 32, text: "58 mm" },
];
const KEY = "impressoraBluetooth";

export function readReceiptPrinter(): ReceiptPrinter | undefined {
  try {
    const stored = JSON.parse(localStorage.getItem(KEY) ?? "null") as Partial<ReceiptPrinter> | null;
    return stored?.endereco
      ? { endereco: stored.endereco, nome: stored.nome ?? "", colunas: stored.colunas || 48 }
      : undefined;
  } catch {
    return undefined;
  }
}

export const keepReceiptPrinter = (printer: ReceiptPrinter): void => localStorage.setItem(KEY, JSON.stringify(printer));
export const forgetReceiptPrinter = (): void => localStorage.removeItem(KEY);

/** Nothing is sent before the whole receipt stands. */
export async function imprimeNaImpressoraBluetooth(
  build: (colunas: number) => Uint8Array | Promise<Uint8Array>,
): Promise<void> {
  const printer = readReceiptPrinter();
  if (!printer) throw new Error("Nenhuma impressora Bluetooth foi escolhida neste computador.");
  const bytes = await build(printer.colunas);
  await new CorvaneService().imprimeBytes({ endereco: printer.endereco }, bytes);
}
