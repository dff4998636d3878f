/** Three months of sample transports: manifests of own trucks, freights for others, and tax guides for other states. */
import { ConfigUfSchema, type GnreJson } from "#schema/gnre/gnre_pb.js";
import type { CteJson } from "#schema/cte/cte_pb.js";
import type { MdfeJson, RodoviarioJson } from "#schema/mdfe/mdfe_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { makeAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { sum } from "../../../src/core/money/money.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import { isCompany } from "../../../src/modules/people/shared/stateRegistration.ts";
import { STATE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { type Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { lacksCbs } from "../tax/shared/rates.ts";
import { issueSampleLading } from "./ladingEmission.ts";
import { keepLading, makeLading, partyFrom } from "./ladings.ts";
import { sampleConfig } from "./gnrePortal.ts";
import { completed as completedGuide, guides, issueSampleGuide, taxpayerOf } from "./guides.ts";
import { judgeManifest } from "./manifestAuthority.ts";
import { issueSampleManifest } from "./manifestEmission.ts";
import { completed, keepManifest, manifests } from "./manifests.ts";

/**
 * The steps below read the issuer's data, the registered people and the authorised notes. Without
 * notes no manifest is made, and without vendors or customers no lading.
 */
export const after = ["config", "person", "soldNotes"];

const DAY = 86_400_000;
const ago = (days: number) => new Date(Date.now() - days * DAY).toISOString();

/**
 * The numbers in drivers are positions in the drivers list below. They are taken off before the
 * rest of the entry is copied into a manifest.
 */
const vehicles: (RodoviarioJson & { drivers: number[] })[] = [
  {
    tracaoPlaca: "HLR4E21",
    tracaoRenavam: "00512874413",
    tracaoUf: "MG",
    tracaoTipoRodado: "01",
    tracaoTipoCarroceria: "02",
    tracaoTara: 7800,
    tracaoCapacidadeKg: 14000,
    tracaoCapacidadeM3: 48,
    tracaoCodInternoVeiculo: "01",
    drivers: [0, 1],
  },
  {
    tracaoPlaca: "OPX7B58",
    tracaoRenavam: "00887341205",
    tracaoUf: "MG",
    tracaoTipoRodado: "02",
    tracaoTipoCarroceria: "02",
    tracaoTara: 5200,
    tracaoCapacidadeKg: 8000,
    tracaoCapacidadeM3: 32,
    tracaoCodInternoVeiculo: "02",
    drivers: [2],
  },
  {
    tracaoPlaca: "QNK1G03",
    tracaoRenavam: "01190452288",
    tracaoUf: "MG",
    tracaoTipoRodado: "03",
    tracaoTipoCarroceria: "00",
    tracaoTara: 8900,
    tracaoCapacidadeKg: 0,
    tracaoCapacidadeM3: 0,
    tracaoCodInternoVeiculo: "03",
    drivers: [3],
  },
];
/**
 * Goes with the vehicle of type "03", whose own capacities are 0; the load capacity of that trip
 * is the trailer's.
 */
const trailer = {
  tracaoPlaca: "QNK9J77",
  tracaoTara: 7200,
  tracaoCapacidadeKg: 28000,
  tracaoCapacidadeM3: 95,
  tracaoTipoCarroceria: "05",
  tracaoUf: "MG",
};
/**
 * The order matters, because the vehicles refer to these entries by position.
 */
const drivers = [
  ["Geraldo Nunes Prado", "52998224725"],
  ["Antônio Leite Campos", "11144477735"],
  ["Cláudia Moreira Sales", "93541134780"],
  ["Wagner Pacheco Dias", "39053344705"],
].map(([nome, cpf]) => ({ nome, cpf }));

/** The states on the way from Minas Gerais to the destination. */
const ways: Record<string, string[]> = {
  SC: ["SP", "PR"],
  RS: ["SP", "PR", "SC"],
  PR: ["SP"],
  CE: ["BA", "PE"],
  PE: ["BA"],
  RN: ["BA", "PE", "PB"],
  PA: ["GO", "TO"],
  MT: ["GO"],
  AM: ["GO", "MT", "RO"],
};

/**
 * The keys are remainders of the trip's place divided by 5: trips 1, 6 and 11 unload in São Paulo,
 * and trips 3, 8 and 13 in Joinville, wherever the customer is.
 */
const depots: Record<number, { uf: string; municipio: string; municipioCodigo: string }> = {
  1: { uf: "SP", municipio: "São Paulo", municipioCodigo: "3550308" },
  3: { uf: "SC", municipio: "Joinville", municipioCodigo: "4209102" },
};

/**
 * Builds a manifest without saving it. The place alone picks vehicle, driver, depot and weight, so
 * the same place and notes give the same trip. Place 3 takes the first vehicle (3 % 3 = 0), its
 * second driver (3 % 2 = 1), the depot in SC and a weight of 180 + 3 × 35 = 285.
 */
function tripOf(context: Context, notes: NfeJson[], place: number): MdfeJson {
  const { drivers: own, ...rodoviario } = vehicles[place % vehicles.length]!;
  const { cidade, cidadeCodigo, uf } = issuerOf(context);
  // An empty list, or a first note without a person, gives an empty object here, so that the
  // fallbacks below work instead of failing.
  const [{ pessoa = {} } = {}] = notes;
  // Some goods are delivered to a depot in another state.
  const depot = depots[place % 5];
  // The depot goes before the customer's state, and the issuer's own state is the last resort. The
  // route below depends on the result: it is empty for a trip within the state and for a
  // destination that the table of ways doesn't have.
  const ufDescarregamento = depot?.uf ?? pessoa.endUf ?? uf;
  return {
    serie: 1,
    formaEmissao: "1",
    tipoAmbiente: "2",
    tipoEmitente: 2,
    modalidade: 1,
    ufCarregamento: uf,
    ufDescarregamento,
    codigoUnidade: "01",
    situacao: "DIGITADO",
    rodoviario: { ...rodoviario, tracaoUf: uf },
    rodoviarioReboques: rodoviario.tracaoTipoRodado === "03" ? [trailer] : [],
    condutores: [drivers[own[place % own.length]!]!],
    carregamentos: [{ uf, municipio: cidade, municipioCodigo: cidadeCodigo }],
    percursos:
      ufDescarregamento === uf
        ? []
        : (ways[ufDescarregamento] ?? []).filter((state) => state !== uf).map((state) => ({ uf: state })),
    descarregamentos: [
      {
        uf: ufDescarregamento,
        municipio: depot?.municipio ?? pessoa.endCidade,
        municipioCodigo: depot?.municipioCodigo ?? pessoa.endCidadeCod,
        nfes: notes.map(({ chave }) => ({ chave })),
      },
    ],
    produtoPredominante: { tipoCarga: "05", nome: notes[0]?.produtos?.[0]?.produtoNome?.slice(0, 120) || "Alimentos" },
    valorCarga: sum(notes.map(({ total }) => total)) || 1,
    pesoBrutoTotal: 180 + place * 35,
  };
}

/**
 * Of these trips, 28 are issued in the loop, one is sent to be refused and one is never sent.
 */
const COUNT = 30;

function onTheRoad(context: Context): void {
  // The key and the city code are required because the unloading entry of a manifest is built from
  // both.
  const sent = context
    .records(NfeSchema)
    .list({ match: { tipo: "nfe", situacao: "AUTORIZADA" }, limit: 60 })
    .filter(({ chave, pessoa }) => chave && pessoa?.endCidadeCod);
  const { uf } = issuerOf(context);
  // Alternate short and long trips.
  const [near, far] = [
    sent.filter(({ pessoa }) => pessoa!.endUf === uf),
    sent.filter(({ pessoa }) => pessoa!.endUf !== uf),
  ];
  // Replaces the list in place; near and far are separate copies, so nothing is lost. Near a, b, c
  // with far x gives a, x, b, c, and near a with far x, y, z gives a, x, y, z.
  sent.splice(
    0,
    sent.length,
    ...near.flatMap((note, place) => [note, ...(far[place] ? [far[place]] : [])]),
    ...far.slice(near.length),
  );
  // Besides having nothing to carry, an empty list would make the remainder in the next function
  // NaN.
  if (!sent.length) return;
  // Saves a manifest that is not yet sent. Places beyond the end of the list start again from its
  // first note, and up to two more notes for the same city join the load: none for place 3, one
  // for place 4, two for place 5.
  const make = (place: number) => {
    const first = sent[place % sent.length]!;
    const others = sent
      .filter((note) => note !== first && note.pessoa?.endCidadeCod === first.pessoa!.endCidadeCod)
      .slice(0, place % 3);
    return manifests(context).create(completed(context, tripOf(context, [first, ...others], place)));
  };
  for (let place = 0; place < COUNT - 2; place++) {
    // The trips run from 88 days ago for place 0 to 1.6 days ago for place 27.
    const at = ago(88 - place * 3.2);
    const out = issueSampleManifest(context, make(place).id!, at);
    // The last trips of the vehicles stay open.
    if (out.situacao !== "AUTORIZADO" || place >= COUNT - 4) continue;
    // True for places 5 and 16; place 27 would match too, but it has already been left open above.
    const isCancelled = place % 11 === 5;
    // Closing and cancelling both take their protocol from this one answer. Without an answer the
    // manifest stays authorised.
    const { answer } = judgeManifest(context, { kind: "close", key: out.chave!, city: "", state: "" });
    if (!answer) continue;
    // One day after issue. The latest trip to get here is place 25, issued 8 days ago, so the end
    // is never in the future.
    const end = new Date(Date.parse(at) + DAY).toISOString();
    keepManifest(
      context,
      isCancelled
        ? {
            ...out,
            situacao: "CANCELADO",
            protocoloCancelamento: answer.protocol,
            dataHoraCancelamento: end,
            motivoCancelamento: "A entrega foi remarcada pelo cliente",
          }
        : { ...out, situacao: "ENCERRADO", protocoloEncerramento: answer.protocol, dataHoraEncerramento: end },
    );
  }
  // A sample refusal: the vehicle has an open manifest for the same state.
  issueSampleManifest(context, make(COUNT - 3).id!, ago(0));
  // Only created, not issued, so the samples also have a manifest that is still to be sent.
  make(COUNT - 1);
}

/** The sender's own note, known only by its key. */
const keyOfSender = (documento: string, uf: string, number: number): string =>
  makeAccessKey({
    ufCode: uf,
    issuedAt: today(),
    issuer: documento,
    model: "55",
    series: 1,
    number,
    code: String(20_000_000 + number * 37),
  });

/**
 * Makes three ladings more than the count: the counted ones are issued, and then come a rejected
 * one, one that is ready to be sent and one without any referenced document.
 */
function forOthers(context: Context, dice: Dice, count: number): void {
  // The city code is needed because start and end of each lading come from the addresses of the
  // two parties.
  const people = context
    .records(PersonSchema)
    .list({ limit: 300 })
    .filter((person) => isCompany(person) && person.address?.[0]?.cityCode);
  const senders = people.filter((person) => hasRole(person, "vendor"));
  const receivers = people.filter((person) => hasRole(person, "customer"));
  if (!senders.length || !receivers.length) return;
  const { uf: home } = issuerOf(context);
  // Creates one lading between a random vendor and a random customer. The members in the last
  // parameter are spread at the end, so they replace the defaults, which is how the last call
  // removes the documents.
  const make = (place: number, more: CteJson = {}) => {
    const [remetente, destinatario] = [partyFrom(dice.pick(senders)), partyFrom(dice.pick(receivers))];
    // Decides the first digit of the CFOP and the ICMS rate; the rest of the CFOP depends on
    // whether the freight starts in the issuer's state. For an issuer in MG, MG to SP gives 6353
    // at 12%, and SP to SP gives 5932 at 18%.
    const isNear = remetente.uf === destinatario.uf;
    return makeLading(context, {
      ambiente: 2,
      serie: 1,
      tipoCte: 1,
      tipoServico: 1,
      modal: 1,
      cfop: `${isNear ? 5 : 6}${remetente.uf === home ? 353 : 932}`,
      naturezaOperacao: "Prestação de serviço de transporte",
      rntrc: "12345678",
      icmsCst: "00",
      icmsPIcms: isNear ? 18 : 12,
      municipioInicioCodigo: remetente.cidadeCodigo,
      municipioInicioNome: remetente.cidade,
      ufInicio: remetente.uf,
      municipioFimCodigo: destinatario.cidadeCodigo,
      municipioFimNome: destinatario.cidade,
      ufFim: destinatario.uf,
      produtoPredominante: dice.pick(["Café torrado", "Queijos", "Doces em compota", "Embalagens"]),
      valorCarga: dice.between(2, 40) * 250,
      pesoTotal: dice.between(4, 90) * 50,
      quantidadeCarga: dice.between(5, 80),
      tomador: { servico: dice.chance(0.7) ? "TOMADOR_SERVICO_REMETENTE" : "TOMADOR_SERVICO_DESTINATARIO" },
      remetente,
      destinatario,
      componentesPrestacao: [
        { tipo: "TIPO_COMPONENTE_VPREST_FRETE_VALOR", valor: dice.between(30, 180) * 10 },
        ...(dice.chance(0.6)
          ? [{ tipo: "TIPO_COMPONENTE_VPREST_PEDAGIO" as const, valor: dice.between(2, 12) * 7.5 }]
          : []),
      ],
      documentosReferenciados: [
        { chave: keyOfSender(remetente.documento ?? "", String(remetente.cidadeCodigo).slice(0, 2), 4100 + place) },
      ],
      ...more,
    });
  };
  for (let place = 0; place < count; place++) {
    // The oldest comes first: with a count of 17 the ladings run from 78.2 days ago down to 4.6
    // days ago.
    const cte = issueSampleLading(context, make(place).id!, ago((count - place) * 4.6));
    // Matches places 3 and 11 of 17, or just place 3 of 8. A lading that was not authorised is
    // left as it is.
    if (place % 8 === 3 && cte.situacao === STATE.authorised)
      keepLading(context, {
        ...cte,
        situacao: STATE.cancelled,
        cancelamento: { motivo: "O embarque foi cancelado pelo remetente", dataHora: cte.dataEmissao },
      });
  }
  const refused = make(count);
  // The rejection is written straight into the record, without going through the issuing step.
  keepLading(context, {
    ...refused,
    situacao: STATE.rejected,
    rejeicoes: [{ id: "1", dataHora: ago(0), cstat: "215", mensagem: "Falha no Schema XML" }],
  });
  make(count + 1);
  make(count + 2, { documentosReferenciados: [] });
}

function owedElsewhere(context: Context): void {
  // One configuration for each state that the guides below name, stored under the state's
  // abbreviation before any guide is issued.
  for (const uf of ["SC", "PR", "RS"]) context.records(ConfigUfSchema).create(sampleConfig(uf), uf);
  // Saves a guide and returns it with its id, for the issuing step. Payment and due date are both
  // three days from today, so they lie ahead whenever the samples are made.
  const guide = (ufFavorecida: string, valor: number, more: GnreJson = {}) =>
    guides(context).create(
      completedGuide({
        situacao: "SITUACAO_DIGITADA",
        ufFavorecida,
        contribuinteEmitente: taxpayerOf(issuerOf(context)),
        dataPagamento: startOf(addDays(today(), 3)),
        itens: [
          {
            receita: "100102",
            valores: [{ tipo: "11", valor }],
            dataVencimento: startOf(addDays(today(), 3)),
            documentoOrigem: { tipo: "10", numero: "1042" },
          },
        ],
        ...more,
      }),
    );
  issueSampleGuide(context, guide("PR", 84.5).id!);
  issueSampleGuide(context, guide("RS", 132.9).id!);
  // A sample rejection: this state requires the note's key.
  issueSampleGuide(context, guide("SC", 50).id!);
  // Not issued, so one guide stays in the state it was created with.
  guide("PR", 27.35);
}

const sample: Sample = (context, size) => {
  // Makes nothing for the maker's own organization, nor for one that has a ramoAtividade.
  if (context.orgId === MAKER || context.orgs.get(context.orgId).ramoAtividade) return;
  // In the normal regime the size changes only the number of freights, 17 or 8; in other regimes
  // freights are made at full size only.
  const isFull = size === "full";
  // Companies of the normal regime also carry freights for others, and pay ICMS on them, once the year's CBS rate is known.
  if (issuerOf(context).regime === "NORMAL" ? !lacksCbs(today()) : isFull)
    forOthers(context, makeDice("fretes"), isFull ? 17 : 8);
  // Manifests and guides belong to the full size; a smaller sample ends here with its freights at
  // most.
  if (!isFull) return;
  onTheRoad(context);
  owedElsewhere(context);
};
export default sample;
export const demoOnly = true;
