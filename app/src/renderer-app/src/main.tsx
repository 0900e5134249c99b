/** The page's start: what the first paint needs, then the root view, then the store. */
import { setSpeechSource } from '@agent-vantle/ui';
import { createRoot } from 'react-dom/client';
import { installErrorReports } from './error-reports';
import { App } from './frame/app';
import { detectLanguage, setLanguage, t } from './i18n';
import { speak } from './speech';
import { boot, setState } from './store';
import './styles.css';

const root = document.documentElement;
root.classList.add('av-app');
root.dataset.theme = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
setLanguage(detectLanguage(null, navigator.languages));
installErrorReports();
setSpeechSource(speak);
createRoot(document.getElementById('root') as HTMLElement).render(<App />);
boot().catch((error: Error) => {
  console.error('[agent-vantle] boot', error.message);
  setState({ toast: { message: t('Something went wrong.'), action: t('Reload'), onAction: () => location.reload() } });
});
