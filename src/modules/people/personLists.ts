/** The lists inside a person. Their rows reach the server with the person. */
import { PersonService as calls } from "#schema/person/person_calls.js";
import type {
  AddressJson,
  ContactChannelJson,
  ContactJson,
  DependentJson,
  PersonJson,
} from "#schema/person/person_pb.js";
import { setCellHtml } from "@/core/format/html";
import { formatCep, formatPhone } from "@/core/format/text";
import { BaseService, type ServiceOptions } from "@/core/services/BaseService";
import { contactActionsHtml, proofText, reportContactAction } from "./shared/contactActions";

/** A new row with these members empty. */
const blank = <Row>(...members: (keyof Row)[]) => Object.fromEntries(members.map((member) => [member, null])) as Row;

export class PessoaEnderecoService extends BaseService<AddressJson> {
  constructor(options: ServiceOptions = {}) {
    super(options);
    this.findGridColumns = [
      {
        name: "types",
        caption: "Tipo de Endereço",
        minWidth: 140,
        calculateCellValue: ({ types }) => (types ?? []).join(", "),
      },
      { name: "zipCode", caption: "CEP", width: 100, calculateCellValue: ({ zipCode }) => formatCep(zipCode) },
      { name: "address", caption: "Endereco", minWidth: 200, openRecordLink: true },
      { name: "number", caption: "Nº", width: 80 },
      { name: "city", caption: "Cidade", minWidth: 150 },
      { name: "state", caption: "Estado", width: 80 },
    ];
  }

  override getModel(): AddressJson {
    return blank(
      "id",
      "types",
      "address",
      "zipCode",
      "number",
      "city",
      "cityCode",
      "neighborhood",
      "state",
      "createdAt",
      "updatedAt",
    );
  }
}

export class PessoaContatoService extends BaseService<ContactJson> {
  constructor(options: ServiceOptions = {}) {
    super(options);
    this.findGridColumns = [
      { name: "name", caption: "Nome", minWidth: 160 },
      { name: "email", caption: "E-mail", minWidth: 200 },
      { name: "phone", caption: "Telefone", width: 150, calculateCellValue: ({ phone }) => formatPhone(phone) },
      { name: "verified", caption: "Confirmado", width: 130, calculateCellValue: proofText },
      {
        name: "actions",
        caption: "Ações",
        width: 140,
        allowSorting: false,
        cellTemplate: (cell, { data }) => this.drawActions(cell, data),
      },
    ];
  }

  private drawActions(cell: HTMLElement, contact: ContactJson): void {
    setCellHtml(cell, contactActionsHtml(contact));
    cell.onclick = (event) =>
      reportContactAction(event, contact, (this.parent?.record as PersonJson | undefined)?.name);
  }

  override getModel(): ContactJson {
    const row = blank<ContactJson>(
      "id",
      "name",
      "email",
      "byWhatsApp",
      "byEmail",
      "bySms",
      "receivesBilling",
      "emailVerifiedAt",
      "phoneVerifiedAt",
      "emailVouch",
      "phoneVouch",
      "createdAt",
      "updatedAt",
    );
    return { ...row, phone: "" };
  }

  enviaVerificacao(personId: string, contactId: string, channel: ContactChannelJson) {
    return this.call(calls.sendContactVerification, { personId, contactId, channel });
  }

  confirmaVerificacao(personId: string, contactId: string, code: string) {
    return this.call(calls.confirmContactVerification, { personId, contactId, code });
  }

  garanteContato(personId: string, contactId: string, channel: ContactChannelJson) {
    return this.call(calls.vouchContact, { personId, contactId, channel });
  }
}

export class PessoaDependenteService extends BaseService<DependentJson> {
  constructor(options: ServiceOptions = {}) {
    super(options);
    this.findGridColumns = [{ name: "personName", caption: "Nome", minWidth: 200 }];
  }

  override getModel(): DependentJson {
    return blank("id", "personId", "personName");
  }
}
