/** Test data: carriers with everything they need to issue documents. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { accessKeyDigit } from "../../../src/core/brazil/accessKey.ts";
import { newConfig } from "../../../src/core/config/model.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";

const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endCidadeCodigo: "3106200",
  endUf: "MG",
};

/** Makes two companies: "frota" in the regime NORMAL, and "loja" in the Simples. */
export async function makeCarriers(): Promise<TestCompanies> {
  // Both companies share one address and differ in number, state registration and the Simples
  // flag, so a test can compare regimes with the other data alike.
  const companies = await makeWholeCompanies([
    { id: "frota", name: "Frota", cpfCnpj: "12345678000276", ie: "0623079040162", ...address },
    { id: "loja", name: "Loja", cpfCnpj: "12345678000195", ie: "0623079040081", simples: true, ...address },
  ]);
  // The ids and CNPJs repeat those above and must stay equal to them, because they select the
  // admin's context and go into the certificate's name.
  for (const [org, regimeTributario, cnpj] of [
    ["frota", "NORMAL", "12345678000276"],
    ["loja", "SIMPLES", "12345678000195"],
  ]) {
    const context = companies.as(`${org}.admin`);
    // The certificate's name joins the id in capitals and the CNPJ, as in "FROTA:12345678000276".
    installCertificate(context, pack([issue({ name: `${org!.toUpperCase()}:${cnpj}` })]), "senha-a1");
    const config = newConfig();
    context.records(ConfigSchema).create({ ...config, nome: org, dfe: { ...config.dfe, regimeTributario } }, org);
  }
  return companies;
}

/** Makes the access key of a document from another issuer. */
export function keyFor(model: string, number: number, issuer = "11444777000161"): string {
  // With a two-digit model and a 14-digit issuer this gives 43 digits, and the check digit makes
  // 44. Number 5 becomes 000000005 and then 10000035, so different numbers give different keys.
  const body = `312612${issuer}${model}001${String(number).padStart(9, "0")}1${String(10_000_000 + number * 7)}`;
  return body + accessKeyDigit(body);
}
