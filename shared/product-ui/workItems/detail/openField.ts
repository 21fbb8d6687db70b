/** Does what a click on a field of an item's page does; false where it can't be opened. */
export function openField(page: Element, field: string): boolean {
  const control = page.querySelector<HTMLElement>(`[data-shortcut="${field}"] :is(button, [role="textbox"])`);
  control?.focus();
  control?.click();
  return control !== null;
}
