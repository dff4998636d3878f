/** Vehicles of customers with a fuel agreement. */
import type { VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { PortalService, type PortalVehicleJson } from "#schema/portal/portal_pb.js";
import { isValidCpf, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { limitsText } from "../../../src/modules/portal/shared/fleetLimits.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { pick } from "../../core/pick.ts";
import { agreementOf, changeByCustomer, fuelingsOf, vehiclesOf } from "../forecourt/shared/fleet.ts";
import { personId } from "./shared/own.ts";

/**
 * Shows the vehicle's own limits as fields and those of the owner's agreement as one text, which
 * is empty where there is no agreement.
 */
function vehicleView(context: Context, vehicle: VeiculoJson): PortalVehicleJson {
  const agreement = agreementOf(context, vehicle.pessoaId);
  return {
    ...pick(vehicle, [
      "id",
      "placa",
      "descricao",
      "ultimoKm",
      "limiteLitrosAbastecimento",
      "limiteValorAbastecimento",
      "limiteLitrosDia",
      "limiteLitrosMes",
    ]),
    motoristas: (vehicle.motoristas ?? []).map(({ nome, cpf }) => ({ nome, cpf })),
    limitesConvenio: agreement ? limitsText(agreement as PortalVehicleJson) : "",
  };
}

rule(PortalService.method.listVehicles, (_request, context) => ({
  vehicles: vehiclesOf(context, personId(context)).map((vehicle) => vehicleView(context, vehicle)),
}));

const MOST_DRIVERS = 100;

// Whatever the request holds besides id and motoristas travels on as limits. A missing list of
// drivers is handed on as an empty one.
rule(PortalService.method.updateVehicle, ({ id = "", motoristas = [], ...limits }, context) => {
  const owner = personId(context);
  // Ownership is settled before the drivers are looked at, so a foreign id gets the same answer as
  // an unknown one.
  if (!vehiclesOf(context, owner).some((vehicle) => vehicle.id === id)) throw notFound("Veículo não encontrado.");
  if (motoristas.length > MOST_DRIVERS) throw invalid(`Um veículo tem até ${MOST_DRIVERS} motoristas.`, "motoristas");
  // Names are trimmed and CPFs stripped first, so that the checks see what will be stored: " A "
  // has one letter and is refused.
  const drivers = motoristas.map(({ nome = "", cpf = "" }) => ({ nome: nome.trim(), cpf: onlyCpfCnpj(cpf) }));
  const unnamed = drivers.find(({ nome }) => nome.length < 2);
  if (unnamed) throw invalid("Informe o nome de cada motorista.", "motoristas");
  // The CPF may be left empty; one that was typed must be valid.
  const wrong = drivers.find(({ cpf }) => cpf && !isValidCpf(cpf));
  if (wrong) throw invalid(`O CPF de ${wrong.nome} não é válido.`, "motoristas");
  return { vehicle: vehicleView(context, changeByCustomer(context, owner, id, { ...limits, motoristas: drivers })) };
});

/** Reads a day, also from a timestamp. */
const dayIn = (text = "") =>
  /^\d{4}-\d{2}-\d{2}$/.test(text) ? text : text && !Number.isNaN(Date.parse(text)) ? dayOf(text) : undefined;

// A date that cannot be read becomes undefined and raises no error. A timestamp is turned into its
// day by dayOf.
rule(PortalService.method.listFuelings, ({ veiculoId, dataInicial, dataFinal }, context) =>
  fuelingsOf(context, personId(context), { veiculoId, from: dayIn(dataInicial), until: dayIn(dataFinal) }),
);
