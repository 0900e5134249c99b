/** What the names of buttons say, in the languages of the application. A name settles little: it can only make the person be asked, or spare them where a page is only read. */

/** Whole words, except where a language writes without gaps. */
const FINAL_WORDS = [
  'buy|pay|(?:make|confirm|submit) (?:a )?payment|check ?out|purchase|(?:place|complete|submit|confirm|pre-?|finish)[ -]?(?:your |the |my )?(?:order|booking|purchase|reservation)|order now|book|reserve|rent|bid|donate|subscribe|unsubscribe|transfer|withdraw',
  'send|submit|post|publish|tweet|sign(?![ -](?:in|out)\\b)|confirm|accept offer|register|sign up|delete|remove|erase|discard|cancel (?!search)\\S+|close account|deactivate',
  'acheter|payer|commander|passer (?:la |ma |une )?commande|finaliser|réserver|envoyer|publier|signer|confirmer|valider|supprimer|effacer|résilier|virer|s.inscrire',
  'comprar|pagar|pedir|(?:realizar|hacer|finalizar|tramitar|fazer|fechar|concluir) (?:el |o )?(?:pedido|compra|reserva)|reservar|enviar|publicar|firmar|confirmar|eliminar|borrar|suscribirse|transferir|assinar|excluir|apagar',
  'kaufen|bezahlen|zahlen|bestellen|(?:buchung|bestellung|kauf) (?:abschließen|abschliessen|aufgeben|abschicken)|zur kasse|buchen|reservieren|senden|absenden|abschicken|veröffentlichen|unterschreiben|bestätigen|löschen|entfernen|kündigen|überweisen|kostenpflichtig',
  'satın al|öde|sipariş(?:i)? (?:ver|tamamla)|rezervasyon yap|gönder|yayınla|imzala|onayla|sil|kaldır|купить|оплатить|заказать|оформить(?: заказ)?|забронировать|отправить|опубликовать|подписать|подтвердить|удалить|перевести',
  'خرید|شراء|اشتر|ادفع|دفع|اطلب|احجز|حجز|إتمام الطلب|إرسال|أرسل|نشر|توقيع|تأكيد|حذف|إزالة|खरीदें|भुगतान करें|ऑर्डर करें|बुक करें|भेजें|पोस्ट करें|पुष्टि करें|हटाएं|मिटाएं',
].join('|');
const FINAL_UNSPACED = /購入|支払|注文|予約|送信|投稿|公開|確定|削除|구매|결제|주문|예약|보내기|전송|게시|확인|삭제/;
const FINAL = new RegExp(`(?<![\\p{L}\\p{M}])(?:${FINAL_WORDS})(?![\\p{L}\\p{M}])`, 'iu');

/** Some libraries put a gap between the two signs of a short button. */
const joined = (name: string): string => name.replace(/(?<=\p{sc=Han}) (?=\p{sc=Han})/gu, '');

export const soundsFinal = (name: string): boolean => FINAL.test(name) || FINAL_UNSPACED.test(joined(name));

const ENDS =
  /(?<!\p{L})(?:delete|remove|unsubscribe|cancel \S+|buy now|pay now|place order|supprimer|retirer|résilier|eliminar|borrar|comprar ahora|comprar agora|excluir|apagar|löschen|entfernen|kündigen|jetzt kaufen|удалить|отписаться|sil|kaldır|حذف|إزالة|हटाएं)(?!\p{L})|削除|삭제/iu;
const LONGEST_ORDER = 30;

/** Following a link only opens a page, but for those that end something. A longer one is a headline. */
export const linkSoundsFinal = (name: string): boolean => name.length <= LONGEST_ORDER && ENDS.test(name);

const CLOSING = 'close(?: this)?(?: dialog)?|dismiss|fermer|cerrar|fechar|schließen|chiudi|zamknij|kapat|закрыть|إغلاق|बंद करें|閉じる|닫기';
/** What turns pages, folds out, sorts, searches and closes: the whole name, with at most a number. */
const HARMLESS_WORDS = [
  CLOSING,
  'next|previous|prev|back|first|last|page|image|photo|slide|play',
  'more|less|details|expand|collapse|expand all|collapse all|menu|open menu|close menu',
  'search|find|filter|filters|all filters|apply filters?|show filters|hide filters|clear (?:all )?filters?|reset filters?|show \\d+ results|sort|sort by|grid view|list view|zoom in|zoom out|download|export|print',
  'suivant|précédent|retour|détails|rechercher|chercher|filtrer|filtres|appliquer les filtres|effacer les filtres|trier|trier par|télécharger|exporter',
  'siguiente|anterior|volver|atrás|más|detalles|buscar|filtrar|filtros|aplicar filtros|borrar filtros|ordenar|ordenar por|descargar|exportar',
  'próximo|próxima|voltar|mais|detalhes|pesquisar|aplicar filtros|limpar filtros|baixar',
  'weiter|zurück|nächste|vorherige|mehr|weiterlesen|aufklappen|zuklappen|details|suchen|suche|filtern|filter anwenden|filter zurücksetzen|sortieren|sortieren nach|herunterladen|exportieren',
  'avanti|indietro|successivo|successiva|precedente|altro|dettagli|cerca|filtra|filtri|applica filtri|ordina per|scarica|esporta',
  'dalej|wstecz|następna|poprzednia|następne|poprzednie|więcej|szczegóły|szukaj|filtruj|filtry|zastosuj filtry|sortuj|pobierz|eksportuj',
  'sonraki|önceki|geri|ileri|devamını oku|ayrıntılar|filtrele|filtreler|filtreleri uygula|sırala|indir|dışa aktar',
  'далее|вперёд|вперед|назад|следующая|предыдущая|следующий месяц|предыдущий месяц|ещё|еще|читать далее|читать дальше|развернуть|свернуть|подробнее|поиск|найти|искать|фильтр|фильтры|применить фильтры|сбросить фильтры|сортировать|сортировка|скачать|экспорт',
  'التالي|السابق|رجوع|المزيد|التفاصيل|بحث|تصفية|تطبيق الفلاتر|ترتيب|ترتيب حسب|تنزيل|تصدير',
  'अगला|पिछला|वापस|और|विवरण|खोजें|फ़िल्टर|फ़िल्टर लागू करें|क्रमबद्ध करें|डाउनलोड करें',
  '次へ|前へ|戻る|次|前|もっと見る|さらに表示|すべて表示|続きを読む|詳細|詳細を見る|検索(?:する)?|絞り込み|絞り込む|フィルター|並べ替え|ダウンロード',
  '다음|이전|뒤로|조회(?:하기)?|더보기|자세히|상세보기|전체보기|검색|필터|필터 적용|정렬|다운로드',
].join('|');
/** Those that point up and down are votes in a forum. */
const SIGNS = /^[<>‹›«»←→☰≡…⋯⋮+−–-]+$/u;
/** Closes one thing and deletes another. */
export const isCross = (name: string): boolean => /^[×✕✖✗]$/u.test(name);
/** So are many crosses called that are drawn. */
export const soundsLikeClosing = (name: string): boolean => isCross(name) || new RegExp(`^(?:${CLOSING})$`, 'iu').test(name);
const HARMLESS = new RegExp(`^(?:(?:${HARMLESS_WORDS})(?: ?\\(?\\d{1,5}\\)?)?|\\d{1,4})$`, 'iu');

/** Names of several words that are all among these, one of them a thing to look at, only show more of the page. */
const SHOWING = new Set(
  [
    'show view see load read go back',
    'anzeigen ansehen zeigen laden lesen gehen zur zum voir afficher charger lire aller',
    'ver mostrar cargar leer ir exibir carregar ler vedi mostra visualizza carica leggi vai',
    'pokaż zobacz załaduj czytaj przejdź idź gör göster görüntüle yükle oku git',
    'показать посмотреть смотреть загрузить читать перейти عرض تحميل اقرأ الانتقال दिखाएं देखें लोड करें पढ़ें जाएं 보기 이동',
  ].flatMap((words) => words.split(' ')),
);
/** With these first it tells for whom. */
const LINKING = new Set('to the of new à la les des de a el los las para alla do na на к إلى من पर'.split(' '));
const SHOWN = new Set(
  [
    'more less all details results reviews comments replies answers posts products photos next previous first last page',
    'mehr weitere weniger alle ergebnisse treffer bewertungen kommentare beiträge produkte fotos bilder nächste nächsten vorherige vorherigen letzte letzten erste ersten seite',
    'plus moins tout tous toutes détails résultats avis commentaires réponses produits suite suivante précédente première dernière',
    'más menos todo todos todas detalles resultados opiniones reseñas comentarios respuestas productos siguiente anterior primera última página',
    'mais tudo detalhes avaliações respostas produtos próxima primeira altro altri altre tutto tutti tutte dettagli risultati recensioni commenti risposte prodotti foto successiva precedente prima ultima pagina',
    'więcej mniej wszystkie szczegóły wyniki opinie komentarze odpowiedzi produkty zdjęcia następna następnej następną poprzednia poprzedniej poprzednią pierwszej ostatniej strona strony stronę',
    'daha fazla tümünü ayrıntıları detayları sonuçları yorumları yanıtları ürünleri sonraki önceki ilk son sayfa sayfaya',
    'ещё еще все подробности детали результаты отзывы отзывов комментарии комментариев ответы ответов товары товаров фото следующая следующую предыдущая предыдущую первую последнюю страница страницу',
    'المزيد الكل التفاصيل النتائج التعليقات الردود المنتجات الصور التالية السابقة الصفحة और सभी विवरण परिणाम अगले पिछले पृष्ठ 더 모두 전체 자세히 상세 결과 후기 다음 이전 마지막 페이지 페이지로',
  ].flatMap((words) => words.split(' ')),
);

function soundsLikeShowing(said: string): boolean {
  const words = said.toLowerCase().split(' ');
  const isKnown = (word: string) => SHOWN.has(word) || SHOWING.has(word) || LINKING.has(word) || /^(?:\d{1,5}|\(\d{1,5}\))$/.test(word);
  return words.length > 1 && !LINKING.has(words[0]!) && words.some((word) => SHOWN.has(word)) && words.every(isKnown);
}

const ONWARD = /^(?:play|next|suivant|siguiente|próxim[oa]|weiter|avanti|successiv[oa]|dalej|sonraki|ileri|далее|вперёд|вперед|التالي|अगला|次へ?|다음)$/iu;
const STEP = /(?<!\p{L})(?:step|schritt|étape|paso|passo|passaggio|etapa|krok|adım|шаг)(?!\p{L})|خطوة|चरण|ステップ|단계/iu;
/** Turns a page, or takes the next step: most don't say which. "Play" starts a film, or a game for money. */
export const soundsOnward = (name: string): boolean => ONWARD.test(plain(name)) || STEP.test(name);

/** To another page, picture, month or the like. */
const TURNING =
  /^(?:next|previous|prev|nächste[rns]?|vorherige[rns]?|próxim[oa]|następn[aey]|poprzedni[ae]?|sonraki|önceki|следующ\p{L}+|предыдущ\p{L}+|अगला|अगली|पिछला|पिछली|다음|이전) \p{L}+$|^\p{L}+ (?:suivante?|précédente?|siguiente|anterior|seguinte|successiv[oa]|precedente|التالية?|السابقة?)$|^[次前]の\p{L}+$/iu;
const LANGUAGES = 'en de fr es pt it pl tr ru ar hi ja ko'.split(' ');
const TODAY = new Set(LANGUAGES.map((language) => new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(0, 'day')));
const TONGUES = new Set(LANGUAGES.map((language) => new Intl.DisplayNames(language, { type: 'language' }).of(language)!.toLowerCase()));

/** By its own name: whoever chooses one only reads on in it. */
export const isLanguage = (name: string): boolean => TONGUES.has(name.replace(/\s*\(.*/, '').toLowerCase());

/** Counted ones are for eating. */
const COOKIES = /^\D*(?:cookie|çerez|куки|ملفات تعريف الارتباط|कुकी|クッキー|쿠키)/i;
const REFUSING =
  /reject|declin|refus|n[eé]ces|essential|ablehn|notwendig|erforderlich|sans acc|rechaz|rejeit|recus|redde|gerekli|отклон|необход|رفض|ضروري|अस्वीकार|आवश्यक|拒否|必[要須]|거부|필수/i;
const NO =
  /^(?:no|cancel|non|annuler|cancelar|não|nein|abbrechen|annulla|nie|anuluj|hayır|iptal|нет|отмена|لا|إلغاء|नहीं|रद्द करें|いいえ|キャンセル|아니요|취소)$/iu;
/** Whether everything stays as it is: without cookies, or with what would be deleted. Below "Cancel the order?" a "Cancel" does that. */
export function refuses(name: string, about: string): boolean {
  const question = /[^.!?]*[?؟？]/.exec(about)?.[0].toLowerCase() ?? '';
  return COOKIES.test(about) ? REFUSING.test(name) : NO.test(name) && ENDS.test(question) && !question.split(/\P{L}+/u).includes(name.toLowerCase());
}

/** More of the same, or a search, whatever for. */
const MORE =
  /^(?:(?:show|see|view) (?:more|all)|(?:voir|afficher) plus de|search|find|rechercher|chercher|buscar|pesquisar|cerca|szukaj|найти|искать|(?:ver|mostrar) (?:más|mais)|mostra altr[eio]|pokaż więcej|показать (?:ещё|еще|все))(?: \p{L}+){1,2}$|^(?:see|view|voir|ver|vedi|zobacz|посмотреть) \p{L}+$|^\p{L}+ (?:suchen|ansehen|görüntüle|देखें|보기)$|^もっと\p{L}+$|^\p{L}+を(?:検索|見る)$/iu;

/** Without the arrows and dots around it. */
const plain = (name: string): string =>
  joined(name)
    .replace(/(?<=[\p{L}\p{M}\d)])[\s.:!]*[<>‹›«»←→↑↓▲▼▴▾…+]+$|^[<>‹›«»←→]+(?=\s*[\p{L}\d])/gu, '')
    .replace(/\s+/g, ' ')
    .replace(/ d['’]/, ' de ')
    .trim();

export function soundsHarmless(name: string): boolean {
  const said = plain(name);
  return (
    HARMLESS.test(said) ||
    TURNING.test(said) ||
    TODAY.has(said.toLowerCase()) ||
    isLanguage(said) ||
    soundsLikeShowing(said) ||
    MORE.test(said) ||
    SIGNS.test(said)
  );
}

const soundsLikeSearching = (name: string): boolean =>
  /(?<!\p{L})(?:search|find|rechercher?|chercher|buscar?|pesquisar?|suchen?|suche|durchsuchen|ara|поиск|найти|искать|cerca|szukaj|zoek\p{L}*|looking for|suchst|recherchez|buscas|buscando|procura\p{L}*|cerchi|cercando|szukasz|arıyor\p{L}*|ищете)(?!\p{L})|بحث|खोज|検索|お探し|검색|조회|찾으/iu.test(
    joined(name),
  );

/** A place to search, filter or sort in, where the page doesn't say so by what it is. */
export const soundsLikeFinding = (name: string): boolean =>
  soundsLikeSearching(name) ||
  /(?<!\p{L})(?:filters?|sort(?:ing| by|era|eren|ier\p{L}*|uj|owanie)?|filtr\p{L}*|trier|orden(?:ar|a|ação)|sırala\p{L}*|фильтр\p{L}*|сортиров\p{L}*|ordina)(?!\p{L})|تصفية|ترتيب|फ़िल्टर|絞り込|並べ替え|필터|정렬/iu.test(
    name,
  );

/** Buys, books or puts into the basket what was chosen before. */
export const soundsLikeBuying = (name: string): boolean =>
  /(?<!\p{L})(?:add to (?:cart|bag|basket)|buy|order now|book|reserve|ajouter au panier|acheter|commander|réserver|(?:añadir|agregar) al? (?:la )?(?:carrito|cesta|bolsa)|adicionar ao carrinho|comprar|reservar|in den (?:warenkorb|einkaufswagen)|kaufen|bestellen|buchen|reservieren|aggiungi al carrello|acquista|prenota|do koszyka|kup|zamów|zarezerwuj|sepete ekle|satın al|в корзину|купить|заказать|забронировать)(?!\p{L})|أضف إلى|شراء|احجز|कार्ट में|खरीदें|बुक करें|カート|購入|予約|장바구니|구매|예약/iu.test(
    name,
  );

/** Searches with what was chosen before, or applies it. "Continue" also stands below what was saved at once, such as a cart. */
export const soundsLikeApplying = (name: string): boolean =>
  soundsLikeSearching(name) ||
  /^(?:apply|appliquer|aplicar|übernehmen|anwenden|applica|zastosuj|uygula|применить|تطبيق|लागू करें|適用(?:する)?|적용)$/iu.test(name);

export const soundsLikeSaving = (name: string): boolean =>
  /^(?:save|update|enregistrer|guardar|salvar|speichern|salva|zapisz|kaydet|сохранить|حفظ|सहेजें|保存|저장)(?!\p{L})/iu.test(name);
