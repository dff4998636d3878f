/** Issuers of fiscal documents: one for each CNPJ, however it was typed. */
import { EmitenteService, type EmitenteJson } from "#schema/dfe/emitente_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { rule } from "../../core/rules.ts";

const { method } = EmitenteService;
/**
 * An issuer without a CNPJ passes unchanged, so a partial update doesn't gain an empty one.
 */
const plain = (emitente: EmitenteJson = {}): EmitenteJson =>
  emitente.cnpj ? { ...emitente, cnpj: onlyCpfCnpj(emitente.cnpj) } : emitente;

rule(method.create, (request, _, generic) => generic({ emitente: plain(request.emitente) }));
rule(method.update, (request, _, generic) => generic({ ...request, emitente: plain(request.emitente) }));
// Searched numbers get the same treatment as stored ones; otherwise a number typed with
// punctuation would miss its issuer.
rule(method.list, (request, _, generic) => generic({ ...request, cnpjs: request.cnpjs?.map(onlyCpfCnpj) }));
