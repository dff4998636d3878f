/** Nozzles, pumps, tanks, attendants and vehicles: what their registers add to the records. */
import { BicoSchema, BicoService, type BicoJson } from "#schema/bico/bico_pb.js";
import { BombaSchema, BombaService, type BombaJson } from "#schema/bomba/bomba_pb.js";
import { FrentistaSchema, FrentistaService, type FrentistaJson } from "#schema/frentista/frentista_pb.js";
import { MedicaoSchema } from "#schema/medicao/medicao_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TanqueSchema, TanqueService, type TanqueJson } from "#schema/tanque/tanque_pb.js";
import { VeiculoService, type VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { tankNumber } from "../../../src/modules/forecourt/shared/fuel.ts";
import { plateOf } from "../../../src/core/format/text.ts";
import { demandPatience, noteFailure } from "../../core/access/attempts.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords, newId } from "../../core/records.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { tellBoards } from "./agent.ts";
import { credentialDigest } from "./shared/credentials.ts";
import { withLastKm } from "./shared/fleet.ts";
import { demandFuel, withPrice } from "./shared/fuels.ts";
import { lastMeasurement } from "./shared/measurements.ts";
import { completeRegister } from "./shared/register.ts";

/**
 * A missing value becomes "" instead of the text "undefined", and a number becomes its text.
 */
const trimmed = (text: unknown) => String(text ?? "").trim();

/** Updates the names of fuels and people from their registers. */
const named = <T extends { produtoId?: string; produtoNome?: string }>(context: Context, record: T): T => {
  // If the product cannot be found, the name stored with the record stays, so an old record still
  // shows one.
  const fuel = context.records(ProdutoSchema).find(record.produtoId ?? "");
  return fuel ? { ...record, produtoNome: fuel.nome } : record;
};
const ofPerson = <T extends { pessoaId?: string; pessoaNome?: string }>(context: Context, record: T): T => {
  const person = context.records(PersonSchema).find(record.pessoaId ?? "");
  return person ? { ...record, pessoaNome: person.name } : record;
};

completeRegister<BicoJson>(BicoService, "bico", {
  order: "numero",
  // completeRegister runs this in its transaction and before the record is stored, so the nozzle
  // found below still has its old fuel and prices.
  take(context, bico, isNew, id) {
    const fuel = demandFuel(context, bico.produtoId);
    const taken: BicoJson = {
      ...bico,
      numBomba: trimmed(bico.numBomba),
      numTanque: tankNumber(bico.numTanque),
      produtoNome: fuel.nome,
    };
    // Take over the prices of a new fuel, unless new ones were typed.
    const before = isNew ? undefined : context.records(BicoSchema).find(id ?? "");
    // A price sent back unchanged beside a changed fuel counts as not typed. With 5.89 stored,
    // 5.89 sent gives way to the new fuel's price, while 5.99 sent stays. Each of the two prices
    // is judged on its own.
    if (before && before.produtoId !== bico.produtoId) {
      if (Number(bico.precoAvista ?? 0) === Number(before.precoAvista ?? 0)) taken.precoAvista = fuel.valorUnitario;
      if (Number(bico.precoAprazo ?? 0) === Number(before.precoAprazo ?? 0)) taken.precoAprazo = fuel.precoVendaAprazo;
    }
    // Use the product's price if none was typed, or fuel would be sold for nothing.
    if (!Number(taken.precoAvista)) taken.precoAvista = fuel.valorUnitario;
    // Looks at the sent prices in bico, since taken.precoAvista may just have been filled. With
    // only a cash price typed, the credit price stays as sent, and nozzlePrice falls back on the
    // cash price if that is zero.
    if (isNew && !Number(bico.precoAvista) && !Number(bico.precoAprazo)) taken.precoAprazo = fuel.precoVendaAprazo;
    if (isNew) taken.tipoPreco ||= "avista";
    return taken;
  },
  show: (context, bico) => withPrice(named(context, bico)),
});

// The product may have been removed or have lost its ANP code meanwhile; demandFuel then throws.
beforeRestoring(BicoSchema, (context, { produtoId }) => void demandFuel(context, produtoId));

/** Updates the number of a pump or tank in its nozzles, after it was changed. */
function renumberNozzles(context: Context, member: "numBomba" | "numTanque", before: unknown, now: unknown): void {
  const nozzles = context.records(BicoSchema);
  // Numbers are compared as text. Without an old or a new number there is nothing to carry over.
  // Changing pump 2 to 5 rewrites "2" as "5" in the nozzles that match.
  if (before && now && String(before) !== String(now))
    for (const bico of nozzles.list({ match: { [member]: String(before) } }))
      nozzles.update(bico.id!, { ...bico, [member]: String(now) });
}

completeRegister<BombaJson>(BombaService, "bomba", {
  order: "numero",
  take(context, bomba, _isNew, id) {
    const numero = trimmed(bomba.numero);
    // The old number has to be read now, since the new one is stored right after take. Both
    // changes share the transaction of completeRegister.
    renumberNozzles(context, "numBomba", context.records(BombaSchema).find(id)?.numero, numero);
    // Interventions without an id get one here, the others keep theirs. A reading line stays if at
    // least one of its values is a number other than zero.
    const intervencoes = bomba.intervencoes?.map((one) => ({
      ...one,
      id: one.id || newId(),
      // A line that nobody filled in says nothing, and could not be saved again.
      leituras: one.leituras?.filter((line) => Object.values(line).some(Number)),
    }));
    // Adds no intervencoes member if none was sent.
    return { ...bomba, numero, ...(intervencoes && { intervencoes }) };
  },
});

completeRegister<TanqueJson>(TanqueService, "tanque", {
  order: "numero",
  take(context, tanque, _isNew, id) {
    const before = context.records(TanqueSchema).find(id)?.numero;
    renumberNozzles(context, "numTanque", before, tanque.numero);
    // Update the number in the tank's measurements too, without a version in their history.
    if (before && tanque.numero && before !== tanque.numero)
      for (const measured of context.records(MedicaoSchema).list({ match: { tanqueNumero: before } })) {
        const data = { ...measured, tanqueNumero: tanque.numero } as JsonObject;
        context.store.put(MedicaoSchema.typeName, context.orgId, { id: measured.id!, data });
      }
    // A product that is no fuel is refused only here, after nozzles and measurements were
    // renumbered; the transaction around take undoes those writes.
    return { ...tanque, produtoNome: demandFuel(context, tanque.produtoId).nome };
  },
  // Measurements are found by the tank's number, not by its id, which is why take has to renumber
  // them.
  show: (context, tanque) => ({ ...named(context, tanque), ultima: lastMeasurement(context, tanque.numero!) }),
});

/** Tell the open boards at once of changes in fuel or price of a nozzle. */
followRecords((store, { typeName }, { org, id }) => {
  if (typeName === BicoSchema.typeName) tellBoards(new Context(store, { orgId: org }), "bico", { id });
});

// --- Attendants

const attendants = (context: Context) => context.records(FrentistaSchema);
/**
 * The digest stays out of answers; temCredencial tells whether there is one.
 */
const shownAttendant = (context: Context, frentista: FrentistaJson): FrentistaJson => ({
  ...ofPerson(context, frentista),
  temCredencial: Boolean(frentista.credencial),
  credencial: "",
});

completeRegister<FrentistaJson>(FrentistaService, "frentista", {
  order: "pessoaNome",
  take(context, frentista, _isNew, id) {
    const person = context.records(PersonSchema).find(frentista.pessoaId ?? "");
    if (!person) throw invalid("Escolha a pessoa que é o frentista.", "pessoaId");
    // For a new record the id is "", so one attendant with this person is enough to refuse. On an
    // update the record itself is skipped.
    if (
      attendants(context)
        .list({ match: { pessoaId: person.id } })
        .some((other) => other.id !== id)
    )
      throw invalid(`${person.name} já é frentista.`, "pessoaId");
    const taken: FrentistaJson = { ...frentista, pessoaNome: person.name };
    const typed = trimmed(frentista.credencial);
    // Only typed text is checked and digested. Otherwise the member is left out of the record that
    // is handed on.
    if (typed) {
      if (typed.length < 4) throw invalid("A credencial precisa ter pelo menos 4 caracteres.", "credencial");
      if (typed === trimmed(frentista.codigo))
        throw invalid("A credencial não pode ser o código lido na bomba: todos o veem.", "credencial");
      taken.credencial = credentialDigest(context, typed);
      // Digests are compared, as the typed text itself is not stored. Inactive attendants count
      // too.
      if (
        attendants(context)
          .list()
          .some((other) => other.id !== id && other.credencial === taken.credencial)
      )
        throw invalid("Escolha outra credencial.", "credencial");
    } else delete taken.credencial;
    return taken;
  },
  show: shownAttendant,
});

/** Refuses to restore an attendant whose person or credential is used by another one now. */
beforeRestoring(FrentistaSchema, (context, restored) => {
  for (const other of attendants(context).list()) {
    if (other.id === restored.id) continue;
    if (other.pessoaId === restored.pessoaId) throw invalid(`${other.pessoaNome} já é frentista.`, "pessoaId");
    if (restored.credencial && other.credencial === restored.credencial)
      throw invalid("A credencial deste frentista é de outro agora. Cadastre-o de novo.", "credencial");
  }
});

rule(FrentistaService.method.identifica, ({ credencial = "" }, context) => {
  // Failures are counted per organization and user, so demandPatience and noteFailure must get the
  // same key.
  const guesser = `frentista ${context.orgId} ${context.user.id}`;
  demandPatience(guesser);
  // The register trims a credential before digesting it, so this has to trim as well, or a stray
  // space would give another digest.
  const digest = credentialDigest(context, credencial.trim());
  // An inactive attendant ends in the same error as an unknown credential.
  const found = attendants(context)
    .list()
    .find((one) => one.credencial === digest && !one.inativo);
  if (!found) {
    noteFailure(guesser);
    throw invalid("Credencial não reconhecida.", "credencial");
  }
  return { frentista: shownAttendant(context, found) };
});

// --- Vehicles

completeRegister<VeiculoJson>(VeiculoService, "veiculo", {
  order: "placa",
  take(context, veiculo) {
    // typedSales compares the stored plate with plateOf of the typed one, so it has to be stored
    // in that form.
    const placa = plateOf(veiculo.placa);
    if (!placa) throw invalid("Informe a placa.", "placa");
    const person = context.records(PersonSchema).find(veiculo.pessoaId ?? "");
    if (!person) throw invalid("Escolha o cliente dono do veículo.", "pessoaId");
    return { ...veiculo, placa, tag: trimmed(veiculo.tag), pessoaNome: person.name };
  },
  // The odometer is looked up in the sales for each vehicle shown, so a list costs queries per
  // row.
  show: (context, veiculo) => withLastKm(context, ofPerson(context, veiculo)),
});
