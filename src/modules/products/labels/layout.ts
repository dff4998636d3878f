/** Layouts for label printers: positioned fields, in millimetres. */

export interface LayoutField {
  /** "texto", or anything else for a barcode. */
  tipo: string;
  /** Key of the label row. */
  src?: string;
  /**
   * Values may be numbers, numeric strings or null; fieldStyle converts them. Texts use the two
   * font members, other fields alturaCodBarras.
   */
  cfg: {
    horizontal?: number | string | null;
    vertical?: number | string | null;
    numeroFonte?: number | string | null;
    multiplicadorVertical?: number | string | null;
    alturaCodBarras?: number | string | null;
  };
}

export interface LabelLayout {
  largura: number;
  altura: number;
  campos: LayoutField[];
  /**
   * Members not named here are allowed, and readLayout carries them along.
   */
  [member: string]: unknown;
}

/** Pixels of the screen for one millimetre. */
export const SCALE = 4;

/**
 * Zero, negative, empty and unreadable values give the fallback; "40" gives 40.
 */
const positive = (value: unknown, otherwise: number) => (Number(value) > 0 ? Number(value) : otherwise);

export const newLayout = (): LabelLayout => ({
  largura: 60,
  altura: 30,
  campos: [
    { tipo: "texto", src: "Nome", cfg: { horizontal: 2, vertical: 2, numeroFonte: 2, multiplicadorVertical: 2 } },
    { tipo: "barra", src: "Codigo", cfg: { horizontal: 4, vertical: 8, alturaCodBarras: 10 } },
    {
      tipo: "texto",
      src: "PrecoVenda",
      cfg: { horizontal: 30, vertical: 21, numeroFonte: 3, multiplicadorVertical: 2 },
    },
  ],
});

/**
 * Gives undefined for a template that is no layout: the default "" and broken JSON throw in
 * JSON.parse, and valid JSON without a campos array fails the check.
 */
export function readLayout(template = ""): LabelLayout | undefined {
  try {
    const layout = JSON.parse(template) as LabelLayout;
    return Array.isArray(layout?.campos)
      ? { ...layout, largura: positive(layout.largura, 60), altura: positive(layout.altura, 30) }
      : undefined;
  } catch {
    return undefined;
  }
}

/** Where and how large the designer shows a field. */
export function fieldStyle({ tipo, cfg = {} }: LayoutField, scale = SCALE) {
  // Millimetres become pixels: horizontal 30 at scale 4 is 120px. A missing position counts as 0.
  const at = { left: `${(Number(cfg.horizontal) || 0) * scale}px`, top: `${(Number(cfg.vertical) || 0) * scale}px` };
  if (tipo !== "texto") return { ...at, height: `${positive(cfg.alturaCodBarras, 10) * scale}px` };
  // Font 3 with multiplier 2 gives 3 * 3 * 2 = 18px; font 1 with multiplier 1 would give 3px and
  // is raised to 9px.
  return {
    ...at,
    fontSize: `${Math.max(9, 3 * positive(cfg.numeroFonte, 2) * positive(cfg.multiplicadorVertical, 1))}px`,
  };
}
