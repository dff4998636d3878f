/** What is typed for the lists of a manifest, and joins them once it is whole: drivers, places of loading, payment. */
import { reactive } from "vue";
import { isValidCpf, onlyNumber } from "@/core/format/text";
import { OTHER_COMPONENT } from "../shared/manifestCodes";
import type { MdfeService } from "./MdfeService";

/**
 * Each adiciona method follows the same path: an incomplete entry is ignored silently, a refused
 * one is reported through avisa and stays typed for correction, an accepted one goes into the
 * record as a new array and its inputs are emptied.
 */
export function useTripParts(service: MdfeService, avisa: (title: string, text: string) => void) {
  const novoCondutor = reactive({ nome: "", cpf: "" });
  const novoCarregamento = reactive({ uf: "", municipio: "", municipioCodigo: "" });
  const novoComponente = reactive({ tipo: "", valor: 0, descricaoOutros: "" });

  function clearParts() {
    Object.assign(novoCondutor, { nome: "", cpf: "" });
    // The state is taken from the record, so clearParts has to run after the record it should
    // follow is in place.
    Object.assign(novoCarregamento, { uf: service.record.ufCarregamento ?? "", municipio: "", municipioCodigo: "" });
    Object.assign(novoComponente, { tipo: "", valor: 0, descricaoOutros: "" });
  }

  function adicionaCondutor() {
    const cpf = onlyNumber(novoCondutor.cpf);
    if (!novoCondutor.nome || !cpf) return;
    const { condutores = [] } = service.record;
    if (!isValidCpf(cpf))
      return void avisa("CPF inválido", `O CPF ${cpf} não é válido. Confira os dígitos antes de adicionar o condutor.`);
    // Both sides are reduced to digits, so a stored CPF with dots and dash still matches the same
    // one typed plain.
    if (condutores.some((driver) => onlyNumber(driver.cpf) === cpf))
      return void avisa("Condutor duplicado", `O CPF ${cpf} já está informado neste MDF-e.`);
    service.record.condutores = [...condutores, { id: null as unknown as string, nome: novoCondutor.nome, cpf }];
    Object.assign(novoCondutor, { nome: "", cpf: "" });
  }

  function adicionaCarregamento() {
    const { uf, municipio, municipioCodigo } = novoCarregamento;
    if (!uf || !municipio) return;
    const { carregamentos = [] } = service.record;
    if (carregamentos.some((place) => place.uf === uf && place.municipio === municipio))
      return void avisa("Carregamento duplicado", `${municipio}/${uf} já está informado neste MDF-e.`);
    service.record.carregamentos = [
      ...carregamentos,
      { id: null as unknown as string, uf, municipio, municipioCodigo },
    ];
    // Fills the state of loading only while it is empty: with "MG" there, adding a place in SP
    // leaves "MG".
    service.record.ufCarregamento ||= uf;
    // The state stays, so that several places of one state can be added in a row.
    Object.assign(novoCarregamento, { municipio: "", municipioCodigo: "" });
  }

  function adicionaComponente() {
    const { tipo, valor, descricaoOutros } = novoComponente;
    // Number() turns "" into 0 and other text into NaN, so both stop here, as 0 does.
    if (!tipo || !Number(valor)) return;
    if (tipo === OTHER_COMPONENT && !descricaoOutros)
      return void avisa("Descrição obrigatória", 'Componente do tipo "Outros" precisa de descrição.');
    const { pagamento } = service.record;
    // The payment itself must already exist in the record; only its list of components may be
    // missing.
    pagamento!.componentesPagamento = [
      ...(pagamento!.componentesPagamento ?? []),
      { id: null as unknown as string, tipo, valor, descricaoOutros },
    ];
    Object.assign(novoComponente, { tipo: "", valor: 0, descricaoOutros: "" });
  }

  return {
    novoCondutor,
    novoCarregamento,
    novoComponente,
    clearParts,
    adicionaCondutor,
    adicionaCarregamento,
    adicionaComponente,
  };
}
