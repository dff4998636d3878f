/** Whose sale it is at the counter, and who sold it. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { getErrorMessage } from "@/core/services/errors";
import { tellNewPrices } from "@/modules/orders/shared/newPrices";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { PersonService } from "@/modules/people/shared/PersonService";

/**
 * Asks the CNPJ register and turns the answer into the customer fields of an order. The trade name
 * stands in when the legal name is empty. The document itself is not among the fields, so
 * informaDocumento adds it; a failed lookup rejects and is caught there too.
 */
async function companyOf(cnpj: string): Promise<PedidoJson["pessoa"]> {
  const { lookupCnpj, toCompanyRecord } = await import("@/core/kit/company/lookup");
  const company = toCompanyRecord(await lookupCnpj(cnpj), cnpj);
  return {
    nome: company.razaoSocial || company.nomeFantasia,
    nome2: company.nomeFantasia,
    ie: company.ie,
    telefone: company.telefone1,
    email: company.email,
    endCep: company.cep,
    endEndereco: company.endereco,
    endNumero: company.numero,
    endBairro: company.bairro,
    endCidade: company.cidade,
    endCidadeCodigo: company.cidadeCodigo,
    endUf: company.uf,
  };
}

/**
 * Returns undefined, so that informaDocumento spreads nothing into the customer and goes on with
 * the document alone.
 */
function tellWithoutCompany(failure: unknown): undefined {
  // The reason may end in a full stop of its own: "Falhou." would give "Falhou.. A venda", and the
  // replacement leaves one.
  const message = `${getErrorMessage(failure)}. A venda segue só com o CNPJ.`.replace("..", ".");
  $showMessage({ title: "Consulta do CNPJ", type: "warning", message });
}

export function usePdvCustomer(service: PedidoService) {
  const people = new PersonService();

  async function setPessoa(person: PersonJson | null) {
    // Choosing the same customer again saves nothing. Null, or a person without id, passes on and
    // clears the customer.
    if (person?.id && person.id === service.record.pessoa?.id) return;
    // Must be read before the customer changes, because tellNewPrices needs the earlier subtotal
    // to set against the order.
    const before = service.record.valorSubtotal;
    const isStored = await useWork("Pedido não salvo", "notice").run(() =>
      person?.id ? service.setPessoa(person) : service.clearPessoa(),
    );
    if (isStored) tellNewPrices(service, before);
  }

  async function setVendedor(person: PersonJson | null) {
    // A missing seller and null both become "", so clearing a seller who is not there makes no
    // call.
    if ((person?.id ?? "") === (service.record.vendedor?.id ?? "")) return;
    await useWork("Vendedor", "notice").run(() => service.setVendedor(person));
  }

  const salvarPedido = (): Promise<unknown> => (service.record.id ? service.save() : service.ensureCreated());

  /** A customer who is known by his document alone; a company has its name and address in the public register. */
  async function informaDocumento(document: string) {
    // Stays undefined when the search fails, which is not the same as an empty list: only an empty
    // list leads to the company register.
    let found: PersonJson[] | undefined;
    await useWork("Consulta do cliente pelo documento", "notice").run(
      async () => void (found = await people.listaAtivosPorDocumento(document)),
    );
    // With two or more matches nobody is picked, and the sale keeps just the document.
    if (found?.length === 1) return setPessoa(found[0]!);
    // A CNPJ has 14 characters and a CPF 11, so a person's document never goes to the company
    // register.
    const isNewCompany = found?.length === 0 && document.length === 14;
    const company = isNewCompany ? await companyOf(document).catch(tellWithoutCompany) : undefined;
    const before = service.record.pessoa;
    service.record.pessoa = { cpfCnpj: document, ...company };
    // The new customer is already on the record while it is saved; if that fails, the one from
    // before is put back.
    if (!(await useWork("Pedido não salvo", "notice").run(salvarPedido))) service.record.pessoa = before;
  }

  return { setPessoa, setVendedor, informaDocumento, salvarPedido };
}
