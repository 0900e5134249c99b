// Sets `data-app-ready="1"` on the root element once this script has run.
document.documentElement.dataset.appReady = '1';
