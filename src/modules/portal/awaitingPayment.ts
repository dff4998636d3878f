import { usePortalMessageStore } from "./shared/portalMessage";

/** Something was taken out that is owed, and cannot be paid here. `how`: what can be done once it is paid. */
export const tellUnpaid = (name: string, how: string) =>
  usePortalMessageStore().show({
    type: "warning",
    title: `${name} aguardando pagamento`,
    message: `O pagamento online não está disponível. Fale com a empresa para pagar; depois do pagamento, ${how}`,
  });
