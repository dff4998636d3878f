/*
 * Declares how the fields of people, carrier vehicles, sales teams and person groups are
 * presented: a caption, and where needed a type, a list of options, a lookup or a display
 * function. Keys are paths into the record, with [*] standing for the entries of a list, and OF
 * names the message that a table describes. The tables are plain data; what little is computed,
 * the list of state options, is built once when the module loads. Checking them with satisfies
 * compares them with the JSON type and still keeps their own literal types for whoever imports
 * them.
 */
import type { GrupoPessoaJson } from "#schema/grupopessoa/grupopessoa_pb.js";
import type { TeamJson } from "#schema/sales/team/team_pb.js";
import type { PersonJson, CarrierVehicleJson } from "#schema/person/person_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { UtilsMixing } from "../../../core/format/options.ts";
import { formatCep, formatDocument, formatPhone } from "../../../core/format/text.ts";
import { personRoles } from "./roles.ts";

/**
 * Options pair the stored value with the label that users read, so a label may change freely while
 * a value may not. The choices for tags come from personRoles, so a role added there appears here
 * too; a free tag has a value outside that list. For states the code serves as both value and
 * label, and "EX" is appended last, as { value: "EX", label: "EX" }. The lookup for
 * cliente.vendedorId filters by "salesman", the same word that personRoles uses for that role, so
 * the two must change together.
 */
export const personFields = {
  [OF]: "person.Person",
  codigo: { caption: "Código" },
  cpfCnpj: { caption: "CPF/CNPJ", show: formatDocument },
  name: { caption: "Nome" },
  name2: { caption: "Nome fantasia" },
  tags: { caption: "Tipo e tags" },
  "tags[*].value": { caption: "Tipo ou tag", options: personRoles },
  status: {
    caption: "Situação",
    options: [
      { value: "PERSON_STATUS_ACTIVE", label: "Ativo" },
      { value: "PERSON_STATUS_INACTIVE", label: "Inativo" },
    ],
  },
  ident: { caption: "IE ou RG" },
  identFree: { caption: "Isento de IE", type: "boolean" },
  ies: { caption: "IE por estado" },
  inscricaoMunicipal: { caption: "Inscrição municipal" },
  resale: { caption: "Compra para revenda", type: "boolean" },
  grupoId: { caption: "Grupo", lookup: { screen: "GrupoPessoa", name: "nome" } },
  grupoNome: { caption: "Grupo" },
  specialty: { caption: "Especialidade" },
  registrationNumber: { caption: "Registro profissional" },
  photoUrl: { caption: "Foto" },
  obs: { caption: "Observações" },
  customFields: { caption: "Campos personalizados" },
  "fields.createdAt": { caption: "Cadastro", type: "date" },

  contacts: { caption: "Contatos" },
  "contacts[*].name": { caption: "Contato" },
  "contacts[*].phone": { caption: "Telefone", show: formatPhone },
  "contacts[*].email": { caption: "E-mail" },
  "contacts[*].byWhatsApp": { caption: "Recebe WhatsApp", type: "boolean" },
  "contacts[*].byEmail": { caption: "Recebe e-mail", type: "boolean" },
  "contacts[*].bySms": { caption: "Recebe SMS", type: "boolean" },
  "contacts[*].receivesBilling": { caption: "Recebe cobranças", type: "boolean" },
  "contacts[*].emailVerifiedAt": { caption: "E-mail confirmado", type: "datetime" },
  "contacts[*].phoneVerifiedAt": { caption: "Telefone confirmado", type: "datetime" },
  "contacts[*].emailVouch": { caption: "E-mail garantido" },
  "contacts[*].phoneVouch": { caption: "Telefone garantido" },

  address: { caption: "Endereço" },
  "address[*].types": { caption: "Tipo" },
  "address[*].zipCode": { caption: "CEP", show: formatCep },
  "address[*].address": { caption: "Endereço" },
  "address[*].number": { caption: "Número" },
  "address[*].complement": { caption: "Complemento" },
  "address[*].neighborhood": { caption: "Bairro" },
  "address[*].city": { caption: "Cidade" },
  "address[*].cityCode": { caption: "Código da cidade" },
  // "EX" is another country.
  "address[*].state": {
    caption: "UF",
    options: [...UtilsMixing.stateBr.map(({ value }) => value), "EX"].map((value) => ({ value, label: value })),
  },
  "address[*].stateIdent": { caption: "Inscrição estadual" },

  dependents: { caption: "Dependentes" },
  "dependents[*].personName": { caption: "Nome" },

  cliente: { caption: "Cliente" },
  "cliente.vendedorId": {
    caption: "Vendedor",
    lookup: { screen: "Person", name: "name", filter: { type: "salesman" } },
  },
  "cliente.vendedorNome": { caption: "Vendedor" },
  "cliente.limiteCredito": { caption: "Limite de crédito", type: "currency" },
  "cliente.saldoDevedor": { caption: "Saldo devedor", type: "currency" },
  "cliente.creditoDisponivel": { caption: "Crédito disponível", type: "currency" },

  vendedor: { caption: "Vendedor" },
  "vendedor.comissao": { caption: "Comissão", type: "%" },
  "vendedor.descontoMaximo": { caption: "Desconto máximo", type: "%" },
  "vendedor.limiteVariacaoPrecoMin": { caption: "Preço abaixo da tabela", type: "%" },
  "vendedor.limiteVariacaoPrecoMax": { caption: "Preço acima da tabela", type: "%" },
  "vendedor.maquininhas": { caption: "Maquininhas" },

  carrier: { caption: "Transportadora" },
  "carrier.vehicles": { caption: "Veículos" },
  "carrier.services": { caption: "Serviços" },

  driver: { caption: "Motorista" },
  "driver.licenseNumber": { caption: "CNH" },
  "driver.licenseExpiration": { caption: "Validade da CNH", type: "date" },
  "driver.birthDate": { caption: "Nascimento", type: "date" },
  authorizationPaymentMinutes: { caption: "Prazo de pagamento da autorização (minutos)", type: "number" },
  mae: { caption: "Mãe" },
  pai: { caption: "Pai" },
} satisfies Fields<PersonJson>;

/**
 * Paths here start at the vehicle itself, whereas personFields has just one caption for the whole
 * list under carrier.vehicles. The key is spelled rntc although users read RNTRC.
 */
export const carrierVehicleFields = {
  [OF]: "person.CarrierVehicle",
  plate: { caption: "Placa" },
  rntc: { caption: "RNTRC" },
} satisfies Fields<CarrierVehicleJson>;

/**
 * The grid of SalesTeamService writes its own captions and does not read this table: name is
 * "Nome" here and "Time" there. A caption changed here therefore leaves that list as it is.
 */
export const teamFields = {
  [OF]: "sales.team.Team",
  name: { caption: "Nome" },
  region: { caption: "Região" },
  description: { caption: "Descrição" },
} satisfies Fields<TeamJson>;

/**
 * The lookup of grupoId in personFields refers to the field nome by its key, so renaming it means
 * changing both places.
 */
export const grupoPessoaFields = {
  [OF]: "grupopessoa.GrupoPessoa",
  nome: { caption: "Nome" },
  obs: { caption: "Obs" },
} satisfies Fields<GrupoPessoaJson>;
