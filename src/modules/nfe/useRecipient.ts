/** Who gets the goods of a note: a person of the register, with one of his addresses and its state registration. */
import { computed, reactive } from "vue";
import type { PersonJson } from "#schema/person/person_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import type { PersonAddress } from "@/core/kit/records/GetEndereco.vue";
import { PersonService } from "@/modules/people/shared/PersonService";
import { ieAt, isCompany, resolveIe } from "@/modules/people/shared/stateRegistration";
import type { NfeService } from "./shared/NfeService";
import { recipientFrom } from "./shared/recipient";

const addressOf = ({
  zipCode,
  address,
  number,
  neighborhood,
  city,
  cityCode,
  state,
  stateIdent,
}: NonNullable<PersonJson["address"]>[number]): PersonAddress => ({
  cep: zipCode,
  endereco: address,
  numero: number,
  bairro: neighborhood,
  cidade: city,
  cidadeCodigo: cityCode,
  uf: state,
  ie: stateIdent,
});

export function useRecipient(service: NfeService, mostraDadosDestinatario: () => void) {
  const recipient = reactive({
    /** The register of the person chosen last, for his state registrations. */
    pessoa: undefined as PersonJson | undefined,
    /** What the user said about the state registration, whether its number is typed yet or not. */
    ieSituacaoOverride: "",
    /** Where the person can be found; shown while one of them is being chosen. */
    enderecosList: [] as PersonAddress[],
    mostraSelectEndereco: false,
  });
  const note = computed(() => service.record);
  const addresses = useLoad("Endereços", "notice");

  /** Companies that contribute to ICMS usually buy to sell again; farmers don't. */
  function sugerirConsumidorFinal(): void {
    const pessoa = note.value.pessoa!;
    const hasIe = Boolean(pessoa.ie?.trim()) && !/^isento$/i.test(pessoa.ie!.trim());
    pessoa.contribuinte = pessoa.isentoIe ? "2" : hasIe ? "1" : "9";
    pessoa.revenda = hasIe && isCompany(pessoa);
  }

  const isPessoaComplete = computed(() => {
    const { endCep, endEndereco, endNumero, endBairro, endCidade, endUf } = note.value.pessoa ?? {};
    return Boolean(endCep && endEndereco && endNumero && endBairro && endCidade && endUf);
  });
  const esquecePessoa = () => void Object.assign(recipient, { pessoa: undefined, ieSituacaoOverride: "" });

  /** Starts from nothing: an address left over from somebody else would send the goods to a stranger. */
  function setPessoa(person: PersonJson | null): void {
    Object.assign(recipient, { pessoa: person ?? undefined, ieSituacaoOverride: "" });
    note.value.localEntrega = {};
    if (!person) {
      note.value.pessoa = {};
      return;
    }
    note.value.pessoa = { ...recipientFrom(person), isentoIe: Boolean(person.identFree) };
    sugerirConsumidorFinal();
    // A full note needs his address, one at the counter doesn't.
    if (service.tipoDocumento === "nfe" && !isPessoaComplete.value) mostraDadosDestinatario();
  }

  async function knownPerson(): Promise<PersonJson | undefined> {
    const { id } = note.value.pessoa!;
    if (recipient.pessoa?.id === id) return recipient.pessoa;
    return id ? (await new PersonService().getRecordsByIds([id]))[0] : undefined;
  }
  const escolheEndereco = () =>
    addresses.run(knownPerson, (person) => {
      recipient.pessoa = person;
      recipient.enderecosList = (person?.address ?? []).map(addressOf);
      recipient.mostraSelectEndereco = true;
    });

  function setEndereco({ cep, endereco, numero, bairro, cidade, cidadeCodigo, uf = "", ie }: PersonAddress): void {
    const pessoa = note.value.pessoa!;
    const address = { state: uf, stateIdent: ie };
    Object.assign(pessoa, {
      endCep: cep,
      endEndereco: endereco,
      endNumero: numero,
      endBairro: bairro,
      endCidade: cidade,
      endCidadeCod: cidadeCodigo,
      endUf: uf,
      ie: recipient.pessoa ? ieAt({ ...recipient.pessoa, address: [address] }, address) : "",
    });
    recipient.enderecosList = [];
    recipient.mostraSelectEndereco = false;
    sugerirConsumidorFinal();
  }

  function onEndUfChange(uf: string): void {
    const pessoa = note.value.pessoa!;
    pessoa.endUf = uf;
    const ie = resolveIe(recipient.pessoa, uf);
    if (recipient.pessoa) {
      recipient.ieSituacaoOverride = "";
      pessoa.isentoIe = Boolean(recipient.pessoa.identFree);
    }
    if (ie) pessoa.ie = ie;
    sugerirConsumidorFinal();
  }

  function setIeSituacao(choice: string): void {
    const pessoa = note.value.pessoa!;
    recipient.ieSituacaoOverride = choice || "sem";
    pessoa.isentoIe = choice === "isento";
    if (choice === "isento") pessoa.ie = "ISENTO";
    else if (choice === "sem" || /^isento$/i.test(pessoa.ie?.trim() ?? "")) pessoa.ie = "";
    sugerirConsumidorFinal();
    if (choice === "com") pessoa.contribuinte = "1";
  }

  return {
    recipient,
    isPessoaComplete,
    esquecePessoa,
    setPessoa,
    escolheEndereco,
    setEndereco,
    onEndUfChange,
    setIeSituacao,
    sugerirConsumidorFinal,
  };
}
