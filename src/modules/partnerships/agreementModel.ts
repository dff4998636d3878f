/** What the tabs of one agreement share: its services, its professionals, and what may be done with them. */
import { reactive } from "vue";
import type {
  PartnershipProfessionalJson,
  ServicePriceJson,
} from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import type { PartnershipServiceJson } from "#schema/partnershipservice/partnershipservice_pb.js";
import { readNumber } from "@/core/format/numbers";
import { makeMutex } from "@/core/mutex";
import { PartnershipProfessionalService, PartnershipServiceService } from "./shared/agreementLists";

export type PriceField = "amount" | "commission";
type Priced = Pick<PartnershipServiceJson, "amount" | "commission" | "serviceName">;

/** The number that was typed, or why it is refused. Empty is 0; what can't be read changes nothing. */
export function typedPrice(row: Priced, field: PriceField, text: string): { value: number } | { refusal: string } {
  const value = text.trim() ? readNumber(text, 2) : 0;
  if (value === null) return { refusal: "Escreva o valor em números, como 80,50." };
  if (value < 0) return { refusal: "O valor não pode ser negativo." };
  const amount = field === "amount" ? value : Number(row.amount ?? 0);
  const commission = field === "commission" ? value : Number(row.commission ?? 0);
  if (amount > 0 && commission > amount)
    return { refusal: `O repasse de ${row.serviceName} não pode ser maior que o valor.` };
  return { value };
}

export function makeAgreementModel(partnershipId: string) {
  const services = new PartnershipServiceService();
  const professionals = new PartnershipProfessionalService();
  services.partnershipId = professionals.partnershipId = partnershipId;

  return reactive({
    servicos: [] as PartnershipServiceJson[],
    profissionais: [] as PartnershipProfessionalJson[],

    /** The next price may be typed before the last one is stored: it waits, so as not to bring back what stood there before. */
    oneByOne: makeMutex(),

    async load(): Promise<void> {
      const all = { pageSize: 1000 };
      [this.servicos, this.profissionais] = await Promise.all([
        services.crudList({ ...all, situacao: "all" }),
        professionals.crudList(all),
      ]);
    },

    /** The new row's id. */
    async incluiServico({
      id,
      nome,
      valorUnitario,
    }: {
      id?: string | null;
      nome?: string | null;
      valorUnitario?: unknown;
    }): Promise<string> {
      const { record } = await services.crudCreate({
        serviceId: id ?? "",
        serviceName: nome ?? "",
        amount: Number(valorUnitario ?? 0),
      });
      this.servicos = [...this.servicos, record];
      return record.id ?? "";
    },

    async salvaServico(row: PartnershipServiceJson): Promise<void> {
      services.setRecord(this.servicos.find(({ id }) => id === row.id));
      Object.assign(services.record, row);
      const { record } = await services.crudUpdate();
      this.servicos = this.servicos.map((one) => (one.id === record.id ? record : one));
    },

    async incluiProfissional(person: { id?: string; name?: string }): Promise<string> {
      const { record } = await professionals.crudCreate({ personId: person.id, personName: person.name });
      this.profissionais = [...this.profissionais, record];
      return record.id ?? "";
    },

    /** A price of his own; without one, a service costs what the agreement says. */
    async salvaPreco(
      professionalId: string,
      { serviceId, serviceName }: PartnershipServiceJson,
      field: PriceField,
      value?: number,
    ): Promise<void> {
      // Somebody else may have given him other prices meanwhile.
      const stored = await professionals.crudGet(professionalId);
      const prices = stored?.prices ?? [];
      const price: ServicePriceJson = {
        ...prices.find((one) => one.serviceId === serviceId),
        serviceId,
        serviceName,
        [field]: value,
      };
      const others = prices.filter((one) => one.serviceId !== serviceId);
      professionals.setRecord({
        ...stored,
        prices: price.amount === undefined && price.commission === undefined ? others : [...others, price],
      });
      const { record } = await professionals.crudUpdate();
      this.profissionais = this.profissionais.map((one) => (one.id === record.id ? record : one));
    },

    async excluiProfissional({ id }: PartnershipProfessionalJson): Promise<void> {
      await professionals.crudDelete(id);
      this.profissionais = this.profissionais.filter((one) => one.id !== id);
    },
  });
}

export type AgreementModel = ReturnType<typeof makeAgreementModel>;
