/** The options of the scale's load file, as this device remembers them. */
export interface ScaleOptions {
  formato: "ITENS.CAD" | "ITENSMGV.TXT";
  diasValidade: number;
  codigoDepartamento?: string;
  tipoVenda?: string;
  imprimeDataValidade?: boolean;
  imprimeDataEmbalagem?: boolean;
}

const KEY = "cargaBalanca/opcoes";
const defaults: ScaleOptions = { formato: "ITENS.CAD", diasValidade: 1 };

export function readScaleOptions(): ScaleOptions {
  try {
    return { ...defaults, ...JSON.parse(localStorage.getItem(KEY) ?? "{}") };
  } catch {
    return { ...defaults };
  }
}

export function keepScaleOptions(options: ScaleOptions): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(options));
  } catch {
    // No storage: the dialog starts with its defaults next time.
  }
}
