/*
 * Builds a small fixed catalogue of products in the JSON form of the public database. Each row
 * carries the barcode without its last digit, and the mapping at the end works that digit out
 * while the module loads, so importers get complete barcodes.
 */
import type { ProdutoPublicoJson } from "#schema/produto/ai_pb.js";
import { eanDigit } from "../../../src/modules/products/shared/barcodes.ts";

/**
 * The mapping below takes rows apart by position, so a new column must be added in both places.
 * The net weight is in kilos: 0.5 for 500 g.
 */
type Row = [digits: string, nome: string, marca: string, quantidade: string, pesoLiquido: number, categoria: string];

/** Made-up products of the simulated public database, with valid barcodes. */
const rows: Row[] = [
  ["789650090001", "Café torrado e moído Aurora da Serra 500 g", "Aurora da Serra", "500 g", 0.5, "Cafés"],
  ["789650090002", "Mel silvestre Flor do Ipê 300 g", "Flor do Ipê", "300 g", 0.3, "Méis"],
  ["789650090003", "Doce de leite cremoso Fazenda do Lago 400 g", "Fazenda do Lago", "400 g", 0.4, "Doces"],
  ["789650090004", "Biscoito de polvilho Vó Tereza 200 g", "Vó Tereza", "200 g", 0.2, "Biscoitos"],
  ["789650090005", "Queijo parmesão ralado Boa Mesa 100 g", "Boa Mesa", "100 g", 0.1, "Queijos"],
  ["789650090006", "Azeite extravirgem Alto do Vale 500 ml", "Alto do Vale", "500 ml", 0.46, "Azeites"],
  ["789650090007", "Chá de capim-limão Quintal 15 sachês", "Quintal", "15 sachês", 0.02, "Chás"],
  ["789650090008", "Pimenta biquinho em conserva Quintal 200 g", "Quintal", "200 g", 0.2, "Conservas"],
];

/**
 * The digit is appended as text, not added as a number: twelve digits plus one make a barcode of
 * thirteen.
 */
export const publicProducts: ProdutoPublicoJson[] = rows.map(
  ([digits, nome, marca, quantidade, pesoLiquido, categoria]) => ({
    codigoBarra: digits + eanDigit(digits),
    nome,
    marca,
    quantidade,
    pesoLiquido,
    categoria,
    fonte: "Catálogo público de produtos",
  }),
);
