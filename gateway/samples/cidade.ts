/*
 * Fills the city register from a text table, one city per line, unless it already holds records.
 * Each line is split into state, name and code and goes through `create`, so the usual limits
 * apply. The wanted size makes no difference.
 */
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import type { Sample } from "../samples.ts";

const cities = `
AC Rio Branco 1200401
AL Maceió 2704302
AM Manaus 1302603
AP Macapá 1600303
BA Feira de Santana 2910800
BA Salvador 2927408
CE Fortaleza 2304400
DF Brasília 5300108
ES Vitória 3205309
GO Goiânia 5208707
MA São Luís 2111300
MG Belo Horizonte 3106200
MG Juiz de Fora 3136702
MG Uberlândia 3170206
MS Campo Grande 5002704
MT Cuiabá 5103403
PA Belém 1501402
PB João Pessoa 2507507
PE Recife 2611606
PI Teresina 2211001
PR Curitiba 4106902
PR Londrina 4113700
PR Maringá 4115200
RJ Niterói 3303302
RJ Rio de Janeiro 3304557
RN Natal 2408102
RO Porto Velho 1100205
RR Boa Vista 1400100
RS Caxias do Sul 4305108
RS Porto Alegre 4314902
SC Blumenau 4202404
SC Florianópolis 4205407
SC Joinville 4209102
SE Aracaju 2800308
SP Campinas 3509502
SP Guarulhos 3518800
SP Ribeirão Preto 3543402
SP Santos 3548500
SP São Paulo 3550308
SP Sorocaba 3552205
TO Palmas 1721000
`;

const sample: Sample = (context) => {
  const records = context.records(CidadeSchema);
  // All companies share the register; the first one fills it.
  if (records.list().length) return;
  // Without `trim`, the line breaks at both ends would give empty rows, which match nothing and
  // make the destructuring throw.
  for (const row of cities.trim().split("\n")) {
    // The name may contain spaces: "MG Juiz de Fora 3136702" gives "MG", "Juiz de Fora" and
    // "3136702", the code staying text.
    const [, uf, nome, codigoIbge] = /^(\w\w) (.+) (\d+)$/.exec(row)!;
    records.create({ uf, nome, codigoIbge });
  }
};
export default sample;
