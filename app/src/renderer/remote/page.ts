/** What both remote-access pages begin with. */

export const query = new URLSearchParams(location.search);

export const part = <T extends HTMLElement>(id: string): T => document.getElementById(id) as T;

export function openPage(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const wanted = query.get('theme');
  const apply = () => {
    document.documentElement.dataset.theme = wanted === 'light' || wanted === 'dark' ? wanted : dark.matches ? 'dark' : 'light';
  };
  apply();
  dark.addEventListener('change', apply);
  // A file that is let go here must not take the page's place.
  addEventListener('drop', (event) => event.preventDefault());
  addEventListener('dragover', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
}
