/** The form of an accountant, and what is sent of it. */
import type { ContadorJson } from "#schema/config/fiscal_pb.js";
import { onlyCpfCnpj, onlyNumber } from "@/core/format/text";
import { formataCpfCnpj } from "./ParceiroService";

const texts = [
  "nome",
  "crc",
  "email",
  "telefone",
  "ie",
  "endCep",
  "endEndereco",
  "endNumero",
  "endBairro",
  "endCidade",
  "endCidadeCodigo",
  "endUf",
] as const satisfies (keyof ContadorJson)[];
const documents = ["cpfCnpj", "cnpjEscritorio"] as const satisfies (keyof ContadorJson)[];

type Form = Record<(typeof texts)[number] | (typeof documents)[number], string> & { isentoIe: boolean };

export const accountantForm = (dados: ContadorJson): Form =>
  ({
    ...Object.fromEntries(texts.map((name) => [name, dados[name] ?? ""])),
    ...Object.fromEntries(documents.map((name) => [name, formataCpfCnpj(dados[name])])),
    isentoIe: dados.isentoIe ?? false,
  }) as Form;

export const accountantToSend = (form: Form): Form => ({
  ...form,
  ...Object.fromEntries(texts.map((name) => [name, form[name].trim()])),
  cpfCnpj: onlyCpfCnpj(form.cpfCnpj),
  cnpjEscritorio: onlyCpfCnpj(form.cnpjEscritorio),
  ie: form.isentoIe ? "" : form.ie.trim(),
  endCep: onlyNumber(form.endCep),
  endCidadeCodigo: onlyNumber(form.endCidadeCodigo),
  endUf: form.endUf.trim().toUpperCase(),
});
