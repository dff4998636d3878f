/*
 * Works out the derived figures of one fuel-book sheet from those entered on it: litres by nozzle
 * first, then the day's sales, the book stock, and last the loss or gain in litres and money.
 */
import type { LmcJson } from "#schema/lmc/lmc_pb.js";
import { fromCents, lineTotal } from "../../../src/core/money/money.ts";
import { litres3, soldBy } from "../../../src/modules/forecourt/shared/fuel.ts";

export const sum = (values: unknown[]): number =>
  litres3(values.reduce<number>((total, value) => total + Number(value ?? 0), 0));

/** Calculates all sums of a sheet of the fuel book. */
export function settled(given: LmcJson): LmcJson {
  const vendas = given.vendas?.map((line) => ({ ...line, vendasNoBico: soldBy(line) }));
  // Without nozzle lines the given vendasDiaQtde stands; an empty list does not turn it into 0.
  const sheet = {
    ...given,
    ...(vendas?.length && { vendas, vendasDiaQtde: sum(vendas.map(({ vendasNoBico }) => vendasNoBico)) }),
  };
  const totalRecebido = sum((sheet.entradas ?? []).map(({ volumeRecebido }) => volumeRecebido));
  const estoqueEscritural = litres3(
    Number(sheet.estoqueAbertura ?? 0) + totalRecebido - Number(sheet.vendasDiaQtde ?? 0),
  );
  // No longer marked as unmeasured once a closing stock was typed.
  const semMedicao = Boolean(sheet.semMedicao) && !Number(sheet.estoqueFechamento);
  const perdaSobra = semMedicao ? 0 : litres3(Number(sheet.estoqueFechamento ?? 0) - estoqueEscritural);
  // Priced on the absolute litres, with the sign put back afterwards, so a loss and a gain of the
  // same size round alike.
  const valorPerdaSobra = fromCents(Math.sign(perdaSobra) * lineTotal(sheet.custoLitro, Math.abs(perdaSobra)));
  return { ...sheet, totalRecebido, estoqueEscritural, semMedicao, perdaSobra, valorPerdaSobra };
}
