/** Why people want no more messages, as the page of their link asks them. */
export const unsubscribeReasons = [
  { value: "muitos", text: "Recebo e-mails demais" },
  { value: "sem_interesse", text: "O conteúdo não me interessa" },
  { value: "nao_pedi", text: "Nunca pedi para receber" },
  { value: "nao_sou_cliente", text: "Não sou mais cliente" },
  { value: "outro", text: "Outro motivo" },
];

/** The staff may have written a reason of their own. */
export const unsubscribeReasonText = (reason = ""): string =>
  unsubscribeReasons.find(({ value }) => value === reason)?.text ?? reason;
