/**
 * The chat with a number, with a text ready to be sent. Brazilian numbers of 10 or 11 digits get their country code; what was
 * typed with a + has its own.
 */
export function chatAddress(number: string, text = ""): string {
  const digits = number.replace(/\D/g, "");
  // Without a number, the user chooses the contact there.
  if (!digits) return `https://wa.me/?text=${encodeURIComponent(text)}`;
  const hasCountry = number.trim().startsWith("+") || (digits.length >= 12 && digits.startsWith("55"));
  return `https://wa.me/${hasCountry ? digits : `55${digits}`}${text && `?text=${encodeURIComponent(text)}`}`;
}
