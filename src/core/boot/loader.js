/*
 * The first script of the page. It decides which front end this browser gets and starts it.
 * Old engines run it too, so it keeps to their syntax and guards what they may lack.
 */
;(function () {
  // Lowest major version of each engine that gets the modern front end: Chrome 107 passes, 106
  // does not.
  var MODERN = { chrome: 107, firefox: 104, safari: 16 }
  var TV = /web0s|webos|tizen|smarttv|smart-tv|hbbtv|crkey|AFT[A-Z]|Android.*\bTV\b/i

  var head = document.head
  var agent = navigator.userAgent
  var query = location.search
  // Needs the body to exist already, so the script has to stand inside it. `p` demands the modern
  // front end or none, and `h` allows the early requests.
  var mark = document.body.id
  // Read at once, because `currentScript` is null in callbacks that run later.
  var self = document.currentScript
  // Drops the query and then the file name: `/app/lite/loader.js?v=3` becomes `/app/lite/`.
  // Without a source it is relative to the page.
  var folder = self && self.src ? self.src.replace(/[?#].*$/, '').replace(/[^/]*$/, '') : 'lite/'

  // Reading storage may throw where the browser blocks it; that counts as nothing stored.
  function stored(key) {
    try {
      return localStorage.getItem(key)
    } catch (_) {
      return null
    }
  }

  function setOverride(value) {
    try {
      if (value === 'on' || value === 'off') localStorage.setItem('orvan.lite', value)
      else localStorage.removeItem('orvan.lite')
    } catch (_) {
      // The choice is then made anew at every start.
    }
  }

  function isNewEnough() {
    // The first match decides, so the order matters. Browsers on iOS are judged by the system's
    // version, whatever their own name. Chrome comes before `Version/`, since an Android web view
    // says `Version/4.0 Chrome/120` and would otherwise pass for Safari 4.
    var engines = [
      ['firefox', /\bFirefox\/(\d+)/],
      ['safari', /(?:iPhone|iPad|iPod).* OS (\d+)_/],
      ['chrome', /(?:Chrome|Chromium)\/(\d+)/],
      ['safari', /Version\/(\d+).*Safari/],
    ]
    for (var i = 0; i < engines.length; i++) {
      var version = engines[i][1].exec(agent)
      if (version) return Number(version[1]) >= MODERN[engines[i][0]]
    }
    // An unknown agent passes here; `modernOk` still asks for `findLast`.
    return true
  }

  /** A device that does not tell is never taken for a weak one. */
  function atMost(limit, value) {
    return typeof value === 'number' && value <= limit
  }

  // The first rule that fits wins. An `off` on an old engine falls through to lite, as it cannot
  // make the engine newer. With 2 GB of memory and 4 cores a television gets lite by the `tv`
  // rule, while a laptop passes that and `low-end` and gets modern.
  function decide(override, modernOk) {
    var memory = navigator.deviceMemory
    var cores = navigator.hardwareConcurrency
    var forced = mark === 'p'
    if (!('noModule' in document.createElement('script')) || (forced && !modernOk)) return ['unsupported', 'engine']
    if ((forced || override === 'off') && modernOk) return ['modern', 'override']
    if (override === 'on') return ['lite', 'override']
    if (!modernOk) return ['lite', 'engine']
    if (atMost(1, memory)) return ['lite', 'memory']
    if (TV.test(agent) && (atMost(2, memory) || atMost(2, cores))) return ['lite', 'tv']
    if (atMost(2, memory) && atMost(2, cores)) return ['lite', 'low-end']
    return ['modern', 'default']
  }

  function tagged(selector) {
    // Makes a real array of the node list, for `concat` and for engines whose node lists have no
    // `forEach`.
    return Array.prototype.slice.call(document.querySelectorAll(selector))
  }

  function preload(href) {
    var link = document.createElement('link')
    link.rel = 'modulepreload'
    link.href = href
    head.appendChild(link)
  }

  function addModule(src) {
    var script = document.createElement('script')
    script.type = 'module'
    script.src = src
    head.appendChild(script)
  }

  /** Goes on when every sheet has loaded or failed, but waits no longer than 5 seconds. */
  function afterStyles(links, next) {
    var left = links.length
    var timer
    function finish() {
      clearTimeout(timer)
      if (next) next()
      // Cleared so that a sheet that settles after the timeout cannot start the entry a second
      // time.
      next = null
    }
    function settled() {
      if (--left === 0) finish()
    }
    if (!left) return finish()
    timer = setTimeout(finish, 5000)
    for (var i = 0; i < links.length; i++) {
      links[i].onload = settled
      links[i].onerror = settled
    }
  }

  /** What every start asks the server, under way while the entry loads. */
  function startProbes(client) {
    var probes = {}
    function probe(path) {
      // Where this is lacking, the timer below has nothing to abort and the request simply goes
      // on.
      var abort = window.AbortController && new AbortController()
      var timer = setTimeout(function () {
        if (abort) abort.abort()
      }, 10000)
      function settled() {
        clearTimeout(timer)
      }
      probes[path] = fetch('api/v1' + path, {
        headers: { 'X-Orvan-Client': client },
        redirect: 'manual',
        signal: abort ? abort.signal : undefined,
      })
      // Stops the timer either way, and handles a rejection so that it is not reported as
      // unhandled. The stored promise still rejects for whoever awaits it.
      probes[path].then(settled, settled)
    }
    probe('/setup')
    probe('/me')
    probe('/profiles')
    return probes
  }

  // The address outranks the rest: `device=tv` is one, `auto` goes by the agent alone, and any
  // other value means no, even on a television.
  function isTv() {
    var asked = /[?&]device=([^&]*)/.exec(query)
    if (asked) return asked[1] === 'tv' || (asked[1] === 'auto' && TV.test(agent))
    return TV.test(agent) || stored('orvan.device') === 'tv'
  }

  function language() {
    var chosen = stored('orvan.locale')
    if (chosen === 'ru' || chosen === 'en') return chosen
    // The first wish that is Russian or English wins: `de-DE, en-US` gives `en`, and `de` alone
    // gives `ru`.
    var wanted = navigator.languages && navigator.languages.length ? navigator.languages : [navigator.language || '']
    for (var i = 0; i < wanted.length; i++) {
      var tag = wanted[i].split(/[-_]/)[0].toLowerCase()
      if (tag === 'ru' || tag === 'en') return tag
    }
    return 'ru'
  }

  function startModern() {
    var entries = tagged('script[type="text/orvan-entry"]')
    var styles = tagged('link[rel="orvan-style"]')
    var locale = language()
    var client = entries[0] && entries[0].getAttribute('data-client')
    if (client && mark === 'h' && !('OrvanAndroid' in window) && !('OrvanMac' in window)) {
      boot.probes = startProbes(client)
    }
    // The handlers must be in place before the links below become stylesheets and start to load.
    afterStyles(styles, function () {
      entries.forEach(function (entry) {
        addModule(entry.getAttribute('data-src'))
      })
    })
    entries.forEach(function (entry) {
      preload(entry.getAttribute('data-src'))
    })
    // Links with `data-when` are preloaded on televisions only, and of the catalogues only the one
    // in the chosen language.
    tagged('link[rel="orvan-preload"]' + (isTv() ? '' : ':not([data-when])'))
      .concat(tagged('link[rel="orvan-catalogue"][data-locale="' + locale + '"]'))
      .forEach(function (link) {
        preload(link.href)
      })
    styles.forEach(function (link) {
      link.rel = 'stylesheet'
    })
  }

  function startLite() {
    var style = document.createElement('link')
    style.rel = 'stylesheet'
    style.href = folder + 'lite.css'
    preload(folder + 'lite.js')
    afterStyles([style], function () {
      addModule(folder + 'lite.js')
    })
    // Last, because loading starts here and `afterStyles` has set its handlers by now.
    head.appendChild(style)
  }

  function refuse() {
    var app = document.getElementById('app')
    if (!app) return
    app.textContent = /^ru/i.test(navigator.language || '')
      ? 'Этот браузер слишком старый для Орвана.'
      : 'This browser is too old to run Orvan.'
  }

  var asked = /[?&]lite=(on|off|auto)(?:&|$)/.exec(query)
  // Stored before the choice is read below, so `?lite=on` already counts for this start; `auto`
  // removes a stored choice.
  if (asked) setOverride(asked[1])

  // The macOS app has no other front end, so a choice that was stored there once would lead nowhere.
  var override = 'OrvanMac' in window ? '' : stored('orvan.lite')
  if (override !== 'on' && override !== 'off') override = ''
  var modernOk = typeof Array.prototype.findLast === 'function' && isNewEnough()
  var decision = decide(override, modernOk)
  var boot = {
    mode: decision[0],
    reason: decision[1],
    override: override,
    modernOk: modernOk,
    setOverride: setOverride,
  }
  // The same object gets `probes` in `startModern`, so the entry can find the requests under way
  // here.
  window.OrvanBoot = boot

  // Tells the server which build to send next time.
  document.cookie =
    'orvan_build=' +
    boot.mode +
    ';path=' +
    (folder.replace(/^[a-z]+:\/\/[^/]*/i, '').replace(/lite\/$/, '') || '/') +
    ';max-age=31536000;samesite=lax' +
    (location.protocol === 'https:' ? ';secure' : '')

  if (boot.mode === 'modern') startModern()
  else if (boot.mode === 'lite') startLite()
  else refuse()
})()
