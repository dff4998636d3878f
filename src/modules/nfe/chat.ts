/** The chat with a number, with a text ready to be sent. Only numbers of 12 or 13 digits have their country code already. */
export function chatAddress(number: string, text: string): string {
  const digits = number.replace(/\D/g, "");
  const full = digits.length >= 12 && digits.startsWith("55") ? digits : `55${digits}`;
  return `https://wa.me/${full}?text=${encodeURIComponent(text)}`;
}
