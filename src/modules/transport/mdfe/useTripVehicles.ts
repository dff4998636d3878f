/** The vehicle of a trip: looked up by its plate, or taken from earlier manifests with its owner. */
import { computed, ref, shallowRef } from "vue";
import type { RodoviarioJson } from "#schema/mdfe/mdfe_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import type { MdfeService } from "./MdfeService";

/**
 * A vehicle from earlier manifests, with the texts of its two codes added for display.
 */
export interface Vehicle extends RodoviarioJson {
  tipoRodadoDescricao: string;
  tipoCarroceriaDescricao: string;
}
export interface Owner {
  nome: string;
  cpfCnpj: string;
  ie: string;
  uf: string;
  rntrc: string;
  tipo: number;
  tipoDescricao: string;
}

/**
 * The comparison is strict, so the code must have the type of the option's value: "1" does not
 * find 1. An unknown code gives "".
 */
export const descricaoOpcao = (options: readonly { value: unknown; text: string }[], code: unknown): string =>
  options.find(({ value }) => value === code)?.text ?? "";

/**
 * Text fields that preencheVeiculo copies; one the chosen vehicle lacks becomes "".
 */
const copied = [
  "tracaoPlaca",
  "tracaoRenavam",
  "tracaoUf",
  "tracaoCodInternoVeiculo",
  "tracaoTipoCarroceria",
  "tracaoTipoRodado",
  "rntrc",
  "tracaoProprietarioCpfCnpj",
  "tracaoProprietarioNome",
  "tracaoProprietarioIe",
  "tracaoProprietarioUf",
  "tracaoProprietarioRntrc",
] as const;
/**
 * Number fields copied the same way, but with 0 where the vehicle has none.
 */
const counted = ["tracaoTara", "tracaoCapacidadeKg", "tracaoCapacidadeM3", "tracaoProprietarioTipo"] as const;

export function useTripVehicles(service: MdfeService, avisa: (title: string, text: string) => void) {
  // Shallow: only replacing the whole array is noticed, as readHistory does. Changing a vehicle
  // inside it would not refresh the owners.
  const veiculosHistorico = shallowRef<Vehicle[]>([]);
  const historicoVeiculosCarregado = ref(false);

  /** Only a plate that somebody types is looked up; a cloned manifest keeps what it has. */
  async function digitaPlaca(plate: unknown) {
    const placa = String(plate ?? "").toUpperCase();
    // The capitals are stored before the length is checked, so a half-typed plate is kept too:
    // "abc1" becomes "ABC1" and no lookup follows.
    service.record.rodoviario!.tracaoPlaca = placa;
    if (service.record.id || placa.length !== 7) return;
    try {
      await service.consultaPorPlaca();
    } catch (failure) {
      // A failed lookup is only logged; the plate stays and the remaining fields can be filled by
      // hand.
      console.error("Falha ao consultar veículo pela placa", failure);
    }
  }

  const loading = useWork("", "inPlace");
  async function readHistory(): Promise<void> {
    const vehicles = await service.listaVeiculosDoHistorico();
    veiculosHistorico.value = vehicles.map((vehicle) => ({
      ...vehicle,
      tipoRodadoDescricao: descricaoOpcao(service.optionsTipoRodado, vehicle.tracaoTipoRodado),
      tipoCarroceriaDescricao: descricaoOpcao(service.optionsTipoCarroceria, vehicle.tracaoTipoCarroceria),
    }));
    // Set last, so that a failed reading leaves it false and the next call tries again.
    historicoVeiculosCarregado.value = true;
  }
  async function carregaHistoricoVeiculos(): Promise<boolean> {
    // Once the history is there, the first condition answers and the service is not asked again.
    // Otherwise the result of the run decides, and a failure is shown to the user.
    if (historicoVeiculosCarregado.value || (await loading.run(readHistory))) return true;
    const { failure } = loading;
    if (failure) avisa("Falha ao buscar veículos", `Não foi possível listar os veículos: ${failure}`);
    return false;
  }

  const proprietariosHistorico = computed<Owner[]>(() => {
    const owners = new Map<string, Owner>();
    for (const vehicle of veiculosHistorico.value) {
      const nome = vehicle.tracaoProprietarioNome?.trim() ?? "";
      const cpfCnpj = vehicle.tracaoProprietarioCpfCnpj?.trim() ?? "";
      // Owners count as the same only if document and name both match. The first vehicle of an
      // owner supplies his other data; one document under two names gives two entries.
      const key = `${cpfCnpj} ${nome}`;
      if (!nome || owners.has(key)) continue;
      const tipo = vehicle.tracaoProprietarioTipo ?? 0;
      owners.set(key, {
        nome,
        cpfCnpj,
        ie: vehicle.tracaoProprietarioIe ?? "",
        uf: vehicle.tracaoProprietarioUf ?? "",
        rntrc: vehicle.tracaoProprietarioRntrc ?? "",
        tipo,
        tipoDescricao: descricaoOpcao(service.optionsTipoProprietario, tipo),
      });
    }
    return [...owners.values()];
  });

  function preencheVeiculo(vehicle?: RodoviarioJson | null) {
    if (!vehicle) return;
    // Every listed field is overwritten, even with "" or 0. Choosing a vehicle without an owner
    // thus clears the owner of the vehicle chosen before, instead of mixing the two.
    Object.assign(
      service.record.rodoviario!,
      Object.fromEntries(copied.map((name) => [name, vehicle[name] ?? ""])),
      Object.fromEntries(counted.map((name) => [name, vehicle[name] ?? 0])),
    );
    // Comes after the copying, so that the service finds the new vehicle in the record.
    service.noteVehicle();
  }

  return {
    veiculosHistorico,
    historicoVeiculosCarregado,
    digitaPlaca,
    carregaHistoricoVeiculos,
    proprietariosHistorico,
    preencheVeiculo,
  };
}
