/** "4:05", "1:02:09" */
export function durationText(seconds: number): string {
  // Rounds before splitting, so that 59.6 becomes 60 and reads "1:00", not "0:60"; negative
  // lengths count as 0.
  const whole = Math.max(0, Math.round(seconds));
  const two = (value: number) => String(value).padStart(2, "0");
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  return hours ? `${hours}:${two(minutes)}:${two(whole % 60)}` : `${minutes}:${two(whole % 60)}`;
}
