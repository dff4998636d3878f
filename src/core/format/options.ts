const optionsOf = (values: string) => values.split(" ").map((value) => ({ value, text: value }));

/** Options that many forms share. */
export const UtilsMixing = {
  unidades: optionsOf("UN M2 M3 ML KG FD CX LT M CM SC"),
  stateBr: optionsOf("AC AL AP AM BA CE DF ES GO MA MT MS MG PA PB PR PE PI RJ RN RS RO RR SC SP SE TO"),
  /** A payment is never dated in the future. */
  dataPagamentoPickerOptions: { disabledDate: (day: Date) => day.getTime() > Date.now() },
};
