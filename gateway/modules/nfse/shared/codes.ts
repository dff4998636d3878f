/** Service codes of notes, for other areas. */
import type { ConfigNfseJson } from "#schema/config/fiscal_pb.js";
import { IndOperacaoSchema, type IndOperacaoJson } from "#schema/nfseindoperacao/nfseindoperacao_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/nfseservico/nfseservico_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import type { Context } from "../../../core/context.ts";
import type { Store } from "../../../core/store.ts";
import { indicators } from "../data/indicators.ts";
import { serviceCodes } from "../data/serviceCodes.ts";
import { fillNow, StandardTable } from "../../tax/shared/standard.ts";

export const serviceCodeTable = (context: Context) =>
  new StandardTable<ServicoJson>(context, ServicoSchema, "codigoNacional");
export const indicatorTable = (context: Context) =>
  new StandardTable<IndOperacaoJson>(context, IndOperacaoSchema, "codigoIndop");

/** Increase this when rows are added to a table, so that existing companies get them too. */
const EDITION = 2;

/** Fills both tables with the standard rows. */
export function fillCodes(store: Store): void {
  fillNow(store, ServicoSchema, "codigoNacional", serviceCodes, EDITION);
  fillNow(store, IndOperacaoSchema, "codigoIndop", indicators, EDITION);
}

type ServiceCoding = NonNullable<ConfigNfseJson["servicoPadrao"]>;

/** Finds the row for a service: the named one, else the only one with its code that fits the CNAE. */
export function serviceCodeOf(
  context: Context,
  { codigoServicoId, codigoServicoCodigo, cnaeCodigo }: ServiceCoding,
): ServicoJson | undefined {
  const table = serviceCodeTable(context);
  const named = codigoServicoId ? table.find(codigoServicoId) : undefined;
  const codigo = onlyNumber(codigoServicoCodigo).padStart(4, "0");
  if (named || !onlyNumber(codigoServicoCodigo)) return named;
  const same = table.list({ conditions: [{ fieldName: "codigo", operator: "EQUALS", value: codigo }] });
  if (same.length < 2) return same[0];
  const fitting = same.filter(({ cnaes = [] }) => cnaes.includes(onlyNumber(cnaeCodigo)));
  return fitting.length === 1 ? fitting[0] : undefined;
}
