/** Debts that came from another system by a file. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { titles } from "./titles.ts";

/** The number of a document, without the instalment that may follow it: "1470/1", "001470". */
export const documentNumber = (text = ""): string => (/[1-9]\d*/.exec(text) ?? [""])[0];

/** The customer's debts for a sale that came from there as well. */
export const broughtWith = (context: Context, { importado, numero, pessoa }: PedidoJson): ContasJson[] =>
  importado && numero && pessoa?.id
    ? titles(context)
        .list({
          match: { tipo: "rec", pessoaId: pessoa.id },
          conditions: [{ fieldName: "importadaEm", operator: "NOT_NULL" }],
        })
        .filter(({ numDocumento }) => documentNumber(numDocumento) === String(numero))
    : [];
