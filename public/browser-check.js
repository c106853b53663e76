// Runs before the console, also in browsers that could not read the rest: plain old JavaScript on purpose.
(function () {
  'use strict';
  function missing() {
    // Inside a frame this is the only reason given; the other checks are not made.
    if (window.top !== window.self) return ['собственное окно: внутри чужой страницы пульт не открывается'];
    var found = [];
    if (!window.isSecureContext) found.push('защищённое соединение (адрес должен начинаться с https://)');
    // Features stand for the browser's age, and lacking any one of them gives the same single
    // entry.
    if (!window.WebAssembly || !('noModule' in document.createElement('script')) || !Array.prototype.toSorted)
      found.push('современный браузер: Chrome 111 или новее');
    // Browsers withhold this storage from insecure pages, so it is checked only on a secure one;
    // otherwise one cause would be reported twice.
    if (window.isSecureContext && !(navigator.storage && navigator.storage.getDirectory && window.indexedDB))
      found.push('хранилище для игр (в режиме инкогнито его может не быть)');
    return found;
  }
  /** On a weak line the first script may get lost on its way. */
  function loadAgain() {
    if ('loaded' in document.documentElement.dataset) return;
    var lost = document.querySelector('script[type=module]');
    // A script element loads only once, so each attempt needs a new one; after an error the next
    // follows in two seconds.
    var script = document.createElement('script');
    script.type = 'module';
    script.crossOrigin = lost.crossOrigin;
    script.src = lost.src;
    script.onerror = function () {
      setTimeout(loadAgain, 2000);
    };
    document.head.appendChild(script);
  }
  var reasons = missing();
  if (reasons.length === 0) {
    // The load event waits for the page's own script, so a slow but successful start is not loaded
    // twice.
    window.addEventListener('load', loadAgain);
    return;
  }
  var page = document.getElementById('root');
  page.textContent = '';
  var title = document.createElement('h1');
  title.textContent = 'Пульт не может запуститься здесь';
  page.appendChild(title);
  var text = document.createElement('p');
  text.textContent = 'Не хватает: ' + reasons.join('; ') + '.';
  page.appendChild(text);
  window.stop();
})();
