/**
 * Payment links and news of a sale go to the address that stands in it. Who has another one in the register hears when somebody
 * writes a new one into his sale: a link with his exact debt would else be read, and answered, by whoever typed it.
 */
import { PersonSchema } from "#schema/person/person_pb.js";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { hasAddress } from "../people/shared/contacts.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { joinSales } from "./shared/joining.ts";

const members = [
  ["email", "email", "outro e-mail"],
  ["telefone", "phone", "outro telefone"],
] as const;

joinSales("typedAddresses", {
  stored: (context, order, before) => {
    const { pessoa } = order;
    if (!context.caller.user || !pessoa?.id || !before) return;
    const person = context.records(PersonSchema).find(pessoa.id);
    if (!person) return;
    // Not what was typed, which could be any sentence.
    const typed = members.flatMap(([name, member, words]) => {
      const address = pessoa[name]?.trim();
      const isNew = address && (before.pessoa?.id !== pessoa.id || address !== before.pessoa?.[name]?.trim());
      return isNew && !hasAddress(person, member, address) ? [words] : [];
    });
    if (!typed.length) return;
    tellCustomer(context, pessoa.id, (company) => ({
      subject: `Outro contato para o seu pedido em ${company}`,
      text: `As mensagens sobre ${documentType(order.tipo).artigo} ${documentLabel(order)} agora vão para ${typed.join(" e ")}.`,
    }));
  },
});
