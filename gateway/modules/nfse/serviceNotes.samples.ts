/** Samples of notes of services from one year, in every state, some of them for sales. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import { makeDice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { isOptician } from "../optics/shared/trade.ts";
import { issueSample } from "./shared/emission.ts";
import { notesFromOrders } from "./shared/fromOrders.ts";
import { customerOf, keepNote, makeNote, rejection } from "./shared/notes.ts";

/**
 * The code below reads stored customers, services and closed orders, so these have to exist before
 * it runs.
 */
export const after = ["config", "person", "serviceCodes", "soldDocuments"];

const DAY = 86_400_000;
const ago = (days: number) => new Date(Date.now() - days * DAY).toISOString();
const COUNT = 150;

const sample: Sample = (context, size) => {
  if (size !== "full" || isOptician(context)) return;
  const dice = makeDice("notas de serviço");
  // The limit applies before the filter, so fewer than 400 customers usually remain.
  const customers = context
    .records(PersonSchema)
    .list({ limit: 400 })
    .filter((person) => hasRole(person, "customer") && person.cpfCnpj && person.address?.length);
  const services = context
    .records(ServicoSchema)
    .list()
    .filter(({ tributacao, valorUnitario }) => tributacao?.codigoServicoId && valorUnitario);
  // Two customers are the minimum because `customers[0]` and `customers[1]` are read further down
  // without a fallback.
  if (customers.length < 2 || !services.length) return;

  // Stores a note without issuing it; callers pass its id to `issueSample`. Each call draws from
  // the shared dice, so an added or moved call changes the notes that follow.
  const draft = (person: PersonJson, at: string): NfseJson => {
    const first = dice.pick(services);
    // A note can have only one service code.
    const same = services.filter(({ tributacao }) => tributacao!.codigoServicoId === first.tributacao!.codigoServicoId);
    // `same` contains `first` too, so the second line may repeat the same service.
    const chosen = [first, ...(dice.chance(0.4) ? [dice.pick(same)] : [])];
    // Fourteen digits mean a CNPJ; a person with a CPF of eleven does not withhold ISS.
    const isCompany = onlyNumber(person.cpfCnpj).length === 14;
    return makeNote(context, {
      tomador: customerOf(person),
      dataCompetencia: at,
      impostos: { issReter: isCompany && dice.chance(0.3) },
      servicos: chosen.map(({ id: servicoId, valorUnitario }) => ({
        servicoId,
        valorUnitario,
        quantidade: dice.between(1, 4),
      })),
    });
  };

  for (let place = 0; place < COUNT; place++) {
    // Dates rise with `place`, from 360 days ago at 0 to 2.4 days ago at 149, so later numbers get
    // later dates and none lies in the future.
    const at = ago(360 - place * 2.4);
    const note = issueSample(context, draft(dice.pick(customers), at).id!, at);
    // Matches places 7, 26, 45 and so on up to 140, eight in total. The state is checked because
    // `issueSample` can also return a note that was not authorised.
    if (place % 19 === 7 && note.situacao === "SITUACAO_AUTORIZADA") {
      keepNote(context, {
        ...note,
        situacao: "SITUACAO_CANCELADA",
        cancelamento: {
          codigo: "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO",
          motivo: "O cliente desistiu do serviço",
          dataHora: at,
        },
      });
    }
  }
  const now = ago(0);
  const old = issueSample(context, draft(customers[0], ago(3)).id!, ago(3));
  const notaSubstituta = {
    eSubstituidora: true,
    nfseIdSubstituida: old.id,
    numeroNfseSubstituida: old.numero,
    chaveNotaSubstituida: old.chaveAcesso,
    motivoSubstituicao: "A quantidade de horas estava errada",
    codigoMotivo: "99",
  };
  // Sending runs the `beforeSending` checks, which need `old` to be still authorised.
  issueSample(
    context,
    makeNote(context, {
      tomador: old.tomador,
      servicos: old.servicos?.map((item) => ({ ...item, id: "", quantidade: 2 })),
      notaSubstituta,
    }).id!,
    now,
  );
  // The city hall answers E0310 for a national code that is in neither the standard rows nor the
  // company's table.
  const wrong = makeNote(context, {
    tomador: customerOf(customers[1]),
    servicos: [{ servicoId: services[0].id, quantidade: 1, valorUnitario: 90, codigoTributacaoNacional: "999999" }],
  });
  issueSample(context, wrong.id!, now);
  // Left unissued on purpose of variety: this one stays a draft.
  draft(customers[2] ?? customers[0], now);
  const incomplete = makeNote(context, {
    tomador: { nome: "Cliente sem documento" },
    servicos: [{ servicoId: services[0].id, quantidade: 1, valorUnitario: 120 }],
  });
  // The state is written directly, without going through the checks that `issueSample` makes.
  keepNote(context, {
    ...incomplete,
    situacao: "SITUACAO_INCONSISTENTE",
    rejeicoes: [rejection("", "O CPF ou CNPJ do tomador não é válido.")],
  });

  const closed = context.records(PedidoSchema).list({ match: { tipo: "os", situacao: "FECHADO" }, limit: 6 });
  // Orders without services, or that already name a note, are skipped, so fewer than six may be
  // billed.
  for (const { id = "", servicos, nfseId } of closed)
    if (servicos?.length && !nfseId)
      for (const note of notesFromOrders(context, { ids: [id] })) issueSample(context, note.id!, now);
};
export default sample;
export const demoOnly = true;
