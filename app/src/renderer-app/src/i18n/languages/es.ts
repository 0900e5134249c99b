/**
 * Spanish, as it is spoken in Spain. The common part only, and this program's own additions; everything else shows in English.
 * The person is "tú", and so is the agent in what is sent to it. Buttons are infinitives ("Copiar imagen"), what runs now is a
 * gerund, what is done begins with the participle. A blank stands before %, except in the context meter.
 *
 * chat: chat · agent: agente · helper: ayudante · team of agents: equipo de agentes · skill: habilidad · engine: motor
 * approval: aprobación · still asks: sigue pidiendo permiso · accept all: aceptar todo · allow all: permitir todo
 * allowance: asignación · balance: saldo · top-up: recarga · credits: créditos · tokens: tokens · AI: IA · plan: plan
 * folder: carpeta · file: archivo · attachment: archivo adjunto · preview: vista previa · side panel: panel lateral
 * deck: presentación · slide: diapositiva · brand book: manual de marca · design style: estilo de diseño · look: estilo
 * original version: versión original · screen: pantalla · connection: conexión · account: cuenta · computer: ordenador
 * to reverse engineer: hacer ingeniería inversa · app: app (aplicación where it names a program to choose)
 */
import type { Catalog } from '../lookup';

const es: Catalog = {
  // General texts
  'Agent Vantle {v} fixes most problems: click Update now at the top of the window, or restart the app to install it.':
    'Agent Vantle {v} corrige la mayoría de los problemas: haz clic en Actualizar ahora, en la parte superior de la ventana, o reinicia la app para instalar esa versión.',
  'Automatic model choice': 'Elección automática del modelo',
  'Ask first': 'Preguntar primero',
  'The agent asks before it edits files or runs commands.': 'El agente pregunta antes de editar archivos o ejecutar comandos.',
  'Auto-edit': 'Edición automática',
  'File edits in the project run without asking. Commands still ask.':
    'Los archivos del proyecto se editan sin preguntar. Los comandos siguen pidiendo permiso.',
  'Full auto': 'Todo automático',
  'Edits and commands run without asking. Risky commands and anything outside the project still ask.':
    'Los cambios y los comandos se ejecutan sin preguntar. Los comandos peligrosos y todo lo que esté fuera del proyecto siguen pidiendo permiso.',
  Approvals: 'Aprobaciones',
  'Choose how actions are approved': 'Elegir cómo se aprueban las acciones',
  'Only you can change this. It applies at once.': 'Solo tú puedes cambiarlo. Se aplica de inmediato.',
  Reserved: 'Reservado',
  'of your free trial left': 'disponible de tu prueba gratuita',
  'One-time allowance. It does not renew.': 'Asignación única. No se renueva.',
  'Renews with your next confirmed payment.': 'Se renueva con tu próximo pago confirmado.',
  'Your monthly allowance becomes available once this period’s payment is confirmed.':
    'Tu asignación mensual estará disponible en cuanto se confirme el pago de este periodo.',
  'Change plan': 'Cambiar de plan',
  'Choose a plan': 'Elegir un plan',
  'Top-up balance': 'Saldo de recarga',
  'Your monthly allowance is used first. Your top-up balance pays only after it runs out, and it never expires.':
    'Primero se gasta tu asignación mensual. Tu saldo de recarga solo se usa cuando esta se agota, y no caduca nunca.',
  'of your top-up balance left': 'disponible de tu saldo de recarga',
  'No top-up balance yet': 'Aún no hay saldo de recarga',
  '1 top-up · last added {date}': '1 recarga · última: {date}',
  '{n} top-ups · last added {date}': '{n} recargas · última: {date}',
  'Top-up balance: {n}% left': 'Saldo de recarga: {n} % disponible',
  'A top-up adds allowance that is used after your monthly allowance and stays until you use it.':
    'Una recarga añade saldo que se usa después de tu asignación mensual y se conserva hasta que lo gastes.',
  'Your monthly allowance is used. Requests now draw on your top-up balance.':
    'Has agotado tu asignación mensual. Ahora las peticiones gastan tu saldo de recarga.',
  'Your top-up balance is used.': 'Has agotado tu saldo de recarga.',
  'Waiting. It starts paying once your monthly allowance is used.': 'En espera. Empezará a usarse cuando agotes tu asignación mensual.',
  'By model': 'Por modelo',
  'Share of this period’s usage. Automatic mode picks the model per step.': 'Parte del uso de este periodo. El modo automático elige el modelo en cada paso.',
  'Not available on {plan}': 'No disponible en el plan {plan}',
  today: 'hoy',
  'in 1 day': 'dentro de 1 día',
  'in {n} days': 'dentro de {n} días',
  'AI images': 'Imágenes con IA',
  'Searching real, licensed photography is included, unlimited, and never uses your image allowance.':
    'Buscar fotos reales con licencia está incluido, sin límite, y nunca gasta tu asignación de imágenes.',
  'Image generation is included with a paid plan.': 'La generación de imágenes está incluida en los planes de pago.',
  'Your image allowance becomes available once this period’s payment is confirmed.':
    'Tu asignación de imágenes estará disponible en cuanto se confirme el pago de este periodo.',
  '1 image remaining': 'Queda 1 imagen',
  '{n} images remaining': 'Quedan {n} imágenes',
  '{used} of {limit} used': '{used} de {limit} usadas',
  'AI images used': 'Imágenes con IA usadas',
  'The last update did not finish, so Agent Vantle is still on this version.':
    'La última actualización no llegó a terminar, así que Agent Vantle sigue en esta versión.',
  'Download and install again': 'Descargar e instalar de nuevo',
  'Session ID: {code}': 'ID de sesión: {code}',
  'Copy session ID {code}': 'Copiar el ID de sesión {code}',
  'Session ID {code} copied.': 'ID de sesión {code} copiado.',

  // While images are generated
  'Generating image': 'Generando la imagen',
  'Generating {n} images': 'Generando {n} imágenes',
  'About {n} seconds': 'Unos {n} segundos',
  'Almost there…': 'Casi listo…',
  'Taking longer than usual. Still working.': 'Tarda más de lo normal, pero sigue en marcha.',
  'The image could not be generated.': 'No se ha podido generar la imagen.',
  '{n} images could not be generated.': 'No se han podido generar {n} imágenes.',
  'Image ready': 'Imagen lista',
  '{n} images ready': '{n} imágenes listas',
  'Pause animation': 'Pausar la animación',
  'Play animation': 'Reproducir la animación',
  'Please try generating the image again.': 'Intenta generar la imagen de nuevo.',

  // Image viewer and own messages
  'Image viewer': 'Visor de imágenes',
  Close: 'Cerrar',
  'Previous image': 'Imagen anterior',
  'Next image': 'Imagen siguiente',
  'Zoom in': 'Acercar',
  'Zoom out': 'Alejar',
  'Actual size (100%)': 'Tamaño real (100 %)',
  'Fit to screen': 'Ajustar a la pantalla',
  'Copy image': 'Copiar imagen',
  'Image copied': 'Imagen copiada',
  'The image could not be copied.': 'No se ha podido copiar la imagen.',
  'Show in folder': 'Mostrar en la carpeta',
  'Open in side panel': 'Abrir en el panel lateral',
  'Loading image…': 'Cargando la imagen…',
  'The image could not be loaded.': 'No se ha podido cargar la imagen.',
  'View {name}': 'Ver {name}',
  'Show more': 'Mostrar más',
  'Show less': 'Mostrar menos',
  'Edit message': 'Editar mensaje',
  'Edit your message': 'Edita tu mensaje',
  Send: 'Enviar',
  'Your edit was not sent. Try again.': 'Tu cambio no se ha enviado. Vuelve a intentarlo.',
  'Your message actions': 'Acciones de tu mensaje',
  'Copy message': 'Copiar mensaje',
  Copied: 'Copiado',
  Cancel: 'Cancelar',
  Download: 'Descargar',
  '{n} of {total}': '{n} de {total}',
  'This message can no longer be edited.': 'Este mensaje ya no se puede editar.',

  // Running jobs
  'Open the latest preview': 'Abrir la última vista previa',
  'Hide output': 'Ocultar la salida',
  'Show output': 'Mostrar la salida',
  Stop: 'Detener',
  'Open with the system player': 'Abrir con el reproductor del sistema',
  'Video player': 'Reproductor de vídeo',
  'Expand video': 'Ampliar el vídeo',
  'Loading the video': 'Cargando el vídeo',
  'Playback speed': 'Velocidad de reproducción',
  'The video could not be played.': 'No se ha podido reproducir el vídeo.',
  'Rendering video': 'Renderizando el vídeo',
  'Rendered in {time}': 'Renderizado en {time}',
  'Running ffmpeg': 'Ejecutando ffmpeg',
  'Finished in {time}': 'Terminado en {time}',
  'Installing packages': 'Instalando paquetes',
  'Installed in {time}': 'Instalado en {time}',
  'Building the project': 'Compilando el proyecto',
  'Built in {time}': 'Compilado en {time}',
  'Running tests': 'Ejecutando pruebas',
  'Downloading files': 'Descargando archivos',
  'Using the browser': 'Usando el navegador',
  'Starting the app': 'Iniciando la app',
  'Running a command': 'Ejecutando un comando',
  'Your images': 'Tus imágenes',
  '{n} selected': '{n} seleccionadas',
  'Use in article': 'Usar en un artículo',
  'Create PDF': 'Crear PDF',
  'Create deck': 'Crear presentación',
  'Download (zip)': 'Descargar (ZIP)',
  Clear: 'Deseleccionar',
  'Also include': 'Incluir también',
  'Select image {n}': 'Seleccionar la imagen {n}',
  'Use images {list} in an article.': 'Usa las imágenes {list} en un artículo.',
  'Make a PDF with images {list}.': 'Haz un PDF con las imágenes {list}.',
  'Make a presentation with images {list}.': 'Haz una presentación con las imágenes {list}.',
  'Put images {list} in a zip file.': 'Mete las imágenes {list} en un archivo ZIP.',
  'Also include these files: {files}': 'Incluye también estos archivos: {files}',
  'New skill': 'Nueva habilidad',
  Name: 'Nombre',
  'When to use it': 'Cuándo usarla',
  Instructions: 'Instrucciones',
  'Save skill': 'Guardar habilidad',
  'Saving…': 'Guardando…',
  Saved: 'Guardada',
  Edit: 'Editar',
  'Done editing': 'Terminar de editar',
  'Skill saved. It is ready in new chats.': 'Habilidad guardada. Ya está lista en los chats nuevos.',
  'The skill was not saved.': 'La habilidad no se ha guardado.',
  From: 'Origen:',
  'Check before saving': 'Revisa antes de guardar',
  'The safety check found nothing risky.': 'La revisión de seguridad no ha encontrado nada peligroso.',
  'Parallel agents': 'Agentes en paralelo',
  'Let the agent run independent parts of a job at the same time. Each helper may only change the files named in its brief.':
    'Deja que el agente haga a la vez las partes independientes de un trabajo. Cada ayudante solo puede cambiar los archivos que indica su encargo.',
  'Team of agents': 'Equipo de agentes',
  Team: 'Equipo',
  'Team of agents is on. It starts with your next message.': 'El equipo de agentes está activado. Empieza con tu próximo mensaje.',
  'Team of agents is off.': 'El equipo de agentes está desactivado.',
  'Team of agents: helpers research, build and check bigger jobs together. Big jobs use more credits.':
    'Equipo de agentes: en los trabajos grandes, varios ayudantes investigan, crean y revisan juntos. Los trabajos grandes gastan más créditos.',
  'Switch on': 'Activar',
  'Not now': 'Ahora no',
  'Split bigger jobs between helpers: researchers, a builder, an independent checker and a finisher. Quick questions are still answered directly.':
    'Reparte los trabajos grandes entre ayudantes: unos investigan, otro crea, otro revisa por su cuenta y otro da los últimos retoques. Las preguntas rápidas se siguen respondiendo al momento.',
  'Remember me across chats': 'Recordarme en todos los chats',
  'Use your name, brand and preferences from earlier chats. Only facts you stated yourself are kept, never anything sensitive.':
    'Usa tu nombre, tu marca y tus preferencias de chats anteriores. Solo se guarda lo que has dicho tú, nunca nada delicado.',
  '{running} of {n} agents working': '{running} de {n} agentes trabajando',
  '{n} agents': '{n} agentes',
  'Distinct brand books': 'Manuales de marca distintos entre sí',
  'Before a brand book is delivered, compare its pages with your last 20 brand books and rebuild it when it looks like an earlier one. Only layout fingerprints are kept, never the content.':
    'Antes de entregar un manual de marca, compara sus páginas con las de tus últimos 20 manuales y lo rehace si se parece a alguno. Solo se guardan huellas de la maquetación, nunca el contenido.',
  'Agent Vantle picks the best model for each part of your task. You only pay for what it uses.':
    'Agent Vantle elige el mejor modelo para cada parte de tu tarea. Solo pagas lo que usa.',

  // Tools for a task, studying apps and websites, design styles, notifications, context
  'Video tools': 'Herramientas de vídeo',
  'Video tools are needed': 'Hacen falta las herramientas de vídeo',
  'For editing real footage: measured cuts, captions, voice polish and checks of the export.':
    'Para editar grabaciones reales: cortes precisos, subtítulos, mejora de la voz y revisión del vídeo exportado.',
  'About 300 MB, plus about 2 GB of speech models on first use.': 'Unos 300 MB, más unos 2 GB de modelos de voz la primera vez que se usan.',
  Install: 'Instalar',
  'Installing...': 'Instalando...',
  Ready: 'Listo',
  Retry: 'Reintentar',
  'Starting...': 'Iniciando...',
  'Install failed.': 'La instalación ha fallado.',
  'Installing video tools...': 'Instalando las herramientas de vídeo...',
  'Allow all': 'Permitir todo',
  'Bigger job? Work as a team.': '¿Un trabajo más grande? Trabaja en equipo.',
  'Researchers gather the facts, a builder makes it, and an independent checker catches mistakes before you see them.':
    'Unos ayudantes reúnen los datos, otro hace el trabajo y un revisor independiente detecta los errores antes de que los veas.',
  'Everything in this chat runs without asking. Risky commands, deleting, sending, publishing and paid steps above your limit still ask once.':
    'Todo en este chat se ejecuta sin preguntar. Los comandos peligrosos, borrar, enviar, publicar y los pasos de pago que superen tu límite siguen pidiendo permiso una vez.',
  'Accept all in this chat?': '¿Aceptar todo en este chat?',
  'Reverse engineer an app': 'Ingeniería inversa de una app',
  'Point Agent Vantle at an installed app. It studies how the app works and builds your own original version.':
    'Indica a Agent Vantle una aplicación instalada. Estudia cómo funciona y crea tu propia versión original.',
  'Choose the folder where the app is installed.': 'Elige la carpeta donde está instalada la aplicación.',
  'The agent maps how it works: its technology, screens and features, with evidence.':
    'El agente documenta cómo funciona: su tecnología, sus pantallas y sus funciones, con pruebas.',
  'It writes a feature spec in its own words.': 'Describe las funciones con sus propias palabras.',
  'It builds an original version of the features you want in a new folder, then reports what it made.':
    'Crea en una carpeta nueva una versión original de las funciones que quieras y te cuenta lo que ha hecho.',
  "Original work only: it never copies another company's code, design or branding. Use it for your own apps, or to learn how something works and build your own take.":
    'Solo trabajo original: nunca copia el código, el diseño ni la marca de otra empresa. Úsalo con tus propias aplicaciones, o para aprender cómo funciona algo y crear tu propia versión.',
  'The analysis tools could not be prepared. Check your connection and try again.':
    'No se han podido preparar las herramientas de análisis. Comprueba tu conexión y vuelve a intentarlo.',
  'Preparing the analysis tools...': 'Preparando las herramientas de análisis...',
  "Choose the app's folder": 'Elegir la carpeta de la app',
  'Reverse engineer the app in "{folder}" with the reverse-engineer skill and build an original version. Features I want: ':
    'Haz ingeniería inversa de la aplicación de "{folder}" con la habilidad reverse-engineer y crea una versión original. Funciones que quiero: ',
  New: 'Nuevo',
  'Reverse engineer a website': 'Ingeniería inversa de un sitio web',
  'Agent Vantle studies how a public website is built, then creates your own original version.':
    'Agent Vantle estudia cómo está hecho un sitio web público y luego crea tu propia versión original.',
  'What to reverse engineer': 'Qué analizar con ingeniería inversa',
  'Installed app': 'App instalada',
  Website: 'Sitio web',
  'Website address': 'Dirección del sitio web',
  'What do you want from it?': '¿Qué quieres del sitio?',
  Optional: 'Opcional',
  'For example: the pricing page in my brand': 'Por ejemplo: la página de precios con mi marca',
  'Enter a full website address, like https://example.com.': 'Escribe la dirección completa de un sitio web, como https://example.com.',
  'Opens the site in a private browser window, separate from your usual browser.': 'Abre el sitio en una ventana privada, separada de tu navegador habitual.',
  'Maps its technology, pages, data calls and design system, with evidence.':
    'Documenta su tecnología, sus páginas, sus llamadas de datos y su sistema de diseño, con pruebas.',
  'Builds your original version and tests every button and screen.': 'Crea tu versión original y prueba cada botón y cada pantalla.',
  "Original work only: the site's code, text, images and branding are never copied. Logins, paywalls and private pages stay off limits.":
    'Solo trabajo original: nunca se copian el código, los textos, las imágenes ni la marca del sitio. Los inicios de sesión, los muros de pago y las páginas privadas no se tocan.',
  'Analysing a website needs Google Chrome, Microsoft Edge or Brave on this computer.':
    'Para analizar un sitio web se necesita Google Chrome, Microsoft Edge o Brave en este ordenador.',
  'Get Google Chrome': 'Descargar Google Chrome',
  'Opening the website...': 'Abriendo el sitio web...',
  'Start the analysis': 'Iniciar el análisis',
  'Reverse engineer the website {url} with the reverse-engineer skill and build my own original version. A private {browser} window is open on it for the website tools at {endpoint}. What I want from it: ':
    'Haz ingeniería inversa del sitio web {url} con la skill reverse-engineer y crea mi propia versión original. Está abierto en una ventana privada de {browser} para las herramientas web en {endpoint}. Lo que quiero de él: ',
  'Also allow control from a web browser': 'Permitir también el control desde un navegador web',
  'From {site}, signed in to this account, in any browser: mouse, keyboard and the chats. Off: a web browser can only view.':
    'Desde {site}, con la sesión iniciada en esta cuenta y en cualquier navegador: ratón, teclado y chats. Desactivado: un navegador web solo puede ver.',
  'Context used: {pct}%': 'Contexto usado: {pct}%',
  'Working memory': 'Memoria de trabajo',
  'Context window': 'Ventana de contexto',
  'Pick a design style': 'Elegir un estilo de diseño',
  'Design styles': 'Estilos de diseño',
  'Pick a look. Agent Vantle builds your website, slides or page on its exact colours, type and spacing.':
    'Elige un estilo. Agent Vantle crea tu sitio web, tus diapositivas o tu página con sus mismos colores, tipografía y espaciado.',
  'Search styles': 'Buscar estilos',
  Categories: 'Categorías',
  All: 'Todos',
  Details: 'Detalles',
  Colours: 'Colores',
  Type: 'Tipo',
  Shapes: 'Formas',
  Button: 'Botón',
  Card: 'Tarjeta',
  Do: 'Haz',
  Avoid: 'Evita',
  'Build a one-page website in the {style} style for ': 'Crea un sitio web de una página con el estilo {style} para ',
  'Finished. Open it to see the result.': 'Ha terminado. Ábrelo para ver el resultado.',
  'Needs your approval to continue.': 'Necesita tu aprobación para continuar.',
  'Stopped with a problem. Open it to see why.': 'Se ha detenido por un problema. Ábrelo para ver por qué.',
  Done: 'Hecho',
  'Needs you': 'Te necesita',
  Problem: 'Problema',
  View: 'Ver',
  Notifications: 'Notificaciones',
  'Use this style': 'Usar este estilo',
  'Style:': 'Estilo:',
  'Remove the style': 'Quitar el estilo',
  'Build a one-page website for {what} in the {style} style': 'Crea un sitio web de una página para {what} con el estilo {style}',
  Chat: 'Chat',
  'Talk with Agent Vantle': 'Hablar con Agent Vantle',
  'Voice mode: talk with Agent Vantle': 'Modo de voz: hablar con Agent Vantle',
  'Retrieving your earlier conversation': 'Recuperando tu conversación anterior',
  'Organising earlier messages': 'Ordenando los mensajes anteriores',
  '{used} of {limit} tokens': '{used} de {limit} tokens',
  'Remembered from earlier: {n}': 'Recordado de antes: {n}',
  'New in this step: {n}': 'Nuevo en este paso: {n}',
  'Answer: {n}': 'Respuesta: {n}',
  '{pct}% came from memory, which is fast and light on your balance.': 'El {pct}% vino de la memoria, que es rápida y ligera con tu saldo.',
  'Past {n} tokens, the oldest messages are summarised automatically. Your request and recent work stay in full.':
    'A partir de {n} tokens, los mensajes más antiguos se resumen automáticamente. Tu petición y el trabajo reciente se conservan íntegros.',
  'This sounds like a new topic': 'Esto parece un tema nuevo',
  'A fresh chat answers faster and uses less of your balance. This chat stays here, unchanged.':
    'Un chat nuevo responde más rápido y gasta menos saldo. Este chat se queda aquí, tal como está.',
  'Start a new chat': 'Iniciar un chat nuevo',
  'Keep it in this chat': 'Seguir en este chat',
  'New chat in this folder': 'Nuevo chat en esta carpeta',
  'Step {n} of {total}': 'Paso {n} de {total}',
  'Open the plan': 'Abrir el plan',
  'Agent Vantle is still starting. Try again in a few seconds.': 'Agent Vantle aún se está iniciando. Vuelve a intentarlo en unos segundos.',
  'Agent Vantle is restarting its assistant. Try again in a few seconds.': 'Agent Vantle está reiniciando su asistente. Vuelve a intentarlo en unos segundos.',
  'That item no longer exists.': 'Ese elemento ya no existe.',
  'An attached file could not be read. Remove it and send your message again.':
    'No se ha podido leer un archivo adjunto. Quítalo y vuelve a enviar tu mensaje.',
  'Your message could not be sent. Nothing was lost: send it again in a moment, and restart Agent Vantle if it keeps happening.':
    'No se ha podido enviar tu mensaje. No se ha perdido nada: vuelve a enviarlo en un momento y reinicia Agent Vantle si sigue pasando.',
  'Agent Vantle could not finish that. Try again in a moment, and restart Agent Vantle if it keeps happening.':
    'Agent Vantle no ha podido terminarlo. Vuelve a intentarlo en un momento y reinicia Agent Vantle si sigue pasando.',
  'This step could not finish. Send your message again to carry on.': 'Este paso no ha podido terminar. Vuelve a enviar tu mensaje para continuar.',

  // Additions. "On", "Removed" and the sentence around them stay English, as "Off" does, which stands there too.
  ', ': ', ',
  '{n} chats could not be deleted from this computer.': 'Chats que no se han podido borrar de este ordenador: {n}.',
  'These can’t be restored, as no copy of them was kept:': 'Estos no se pueden restaurar, porque no se guardó ninguna copia:',
  'These stay as they are, as they were changed later or are too large to keep:':
    'Estos se quedan como están, porque se cambiaron después o son demasiado grandes para guardarlos:',
  'These were changed later. The newer version is kept beside them:': 'Estos se cambiaron después. La versión más reciente se guarda al lado:',
  'Some changes were not recorded, as the folder is too large or gone. They stay.':
    'Algunos cambios no se registraron, porque la carpeta es demasiado grande o ya no está. Se quedan.',
  'The disk is full, so not every file could be put back. Free some space, then undo again.':
    'El disco está lleno y no se han podido devolver todos los archivos. Libera espacio y vuelve a deshacer.',
  'Some files could not be restored and stay as they are.': 'Algunos archivos no se han podido restaurar y se quedan como están.',
  'The attachments of that message could not be sent again. Attach them once more.':
    'No se han podido reenviar los archivos adjuntos de ese mensaje. Adjúntalos de nuevo.',
  'This is too much text for one message. Save it as a file and attach it.': 'Es demasiado texto para un solo mensaje. Guárdalo en un archivo y adjúntalo.',
  'Your message sends when the engine is back.': 'Tu mensaje se enviará cuando el motor vuelva a funcionar.',
  'Could not reach Agent Vantle.': 'No se ha podido conectar con Agent Vantle.',
  'Could not reach Agent Vantle. Trying again…': 'No se ha podido conectar con Agent Vantle. Reintentando…',
  'Could not reach Agent Vantle. Check your connection, then send your message again.':
    'No se ha podido conectar con Agent Vantle. Comprueba tu conexión y vuelve a enviar tu mensaje.',
  'Waits until you have answered the request above.': 'Espera a que respondas a la petición de arriba.',
  'This computer has no voice to read with.': 'Este ordenador no tiene ninguna voz para leer en voz alta.',
  'There is no space left on the disk. Free some, then try again.': 'No queda espacio en el disco. Libera un poco y vuelve a intentarlo.',
  'This computer does not allow that here. Choose another folder, or change its permissions.':
    'Este ordenador no permite hacerlo aquí. Elige otra carpeta o cambia sus permisos.',
  '{n} blank lines': '{n} líneas en blanco',
  '{n} more lines': '{n} líneas más',
  '1 more line': '1 línea más',
  'Archive file': 'Archivo comprimido',
  'Inspired by {site}': 'Inspirado en {site}',
  'A page in the {style} style': 'Una página con el estilo {style}',
  'A developer copy (version {v}) is connected and never updates itself. In Chrome, open chrome://extensions, remove Agent Vantle, then install it from the Chrome Web Store.':
    'Está conectada una copia de desarrollo (versión {v}), que nunca se actualiza sola. En Chrome, abre chrome://extensions, quita Agent Vantle y luego instálalo desde Chrome Web Store.',
  'Version {v} is connected; {latest} is out. Chrome updates it within a few hours. To update now, open chrome://extensions, turn on Developer mode and press Update.':
    'Está conectada la versión {v}; ya ha salido la {latest}. Chrome la actualiza en unas horas. Para actualizarla ahora, abre chrome://extensions, activa el Modo de desarrollador y pulsa Actualizar.',
  'Another connection has this name.': 'Otra conexión ya tiene este nombre.',
  'Install the skill {name}?': '¿Instalar la habilidad {name}?',
  'Replace the skill {name}?': '¿Sustituir la habilidad {name}?',
  Replace: 'Sustituir',
  'The installed skill of this name gives way to it.': 'Ocupará el lugar de la habilidad instalada con este nombre.',
  'A skill can have the agent run commands. Install only what you trust.':
    'Una habilidad puede hacer que el agente ejecute comandos. Instala solo las que sean de confianza.',
  'Attach it to the message instead': 'Mejor adjuntarla al mensaje',
  'Drop a skill to install it': 'Suelta una habilidad para instalarla',
  'You are asked before anything is installed.': 'No se instala nada sin preguntarte.',
  'Setting up on this computer': 'Preparándose en este ordenador',
  'Ready after the next start': 'Disponible tras el próximo inicio',
  'Can’t be used on this computer': 'No se puede usar en este ordenador',
  'A skill of your own has this name here, and stays as it is': 'Aquí ya hay una habilidad tuya con este nombre, y se queda como está',
  'Has to be added on this computer, under Connectors': 'Hay que añadirlo en este ordenador, en Connectors',
  'Not signed in on this computer': 'Sin sesión iniciada en este ordenador',
  'Up to date.': 'Todo al día.',
  'Saving to your account.': 'Guardando en tu cuenta.',
  'Some tools were changed in two places. Choose what counts.': 'Algunas herramientas se han cambiado en dos sitios. Elige con qué versión te quedas.',
  'Your account could not be reached. Agent Vantle keeps trying.': 'No se ha podido conectar con tu cuenta. Agent Vantle sigue intentándolo.',
  'Something on this computer has to be settled first.': 'Antes hay que resolver algo en este ordenador.',
  'Use what is here': 'Usar lo de aquí',
  'Use what is in the account': 'Usar lo de la cuenta',
  'This skill came from your account and was changed on this computer. Your other account tools wait until you keep it as your own.':
    'Esta habilidad venía de tu cuenta y se ha cambiado en este ordenador. Las demás herramientas de tu cuenta esperan hasta que la conserves como tuya.',
  'This connection came from your account and was changed on this computer. Your other account tools wait until it is removed here.':
    'Esta conexión venía de tu cuenta y se ha cambiado en este ordenador. Las demás herramientas de tu cuenta esperan hasta que se quite de aquí.',
  'Keep as my own': 'Conservar como mía',
  'Add to your account': 'Añadir a tu cuenta',
  'Choose a skill or an app': 'Elegir una habilidad o una app',
  'Account sync': 'Sincronización de la cuenta',
  'These skills and apps follow you to every computer where you are signed in.':
    'Estas habilidades y apps te acompañan en todos los ordenadores donde inicies sesión.',

  // Approvals
  Allow: 'Permitir',
  'Allow once': 'Permitir una vez',
  'Always allow': 'Permitir siempre',
  Deny: 'Rechazar',
  'Needs your approval': 'Necesita tu aprobación',
  'Read only': 'Solo lectura',
  Default: 'Predeterminado',
  'Full access': 'Acceso completo',
  'Accept all': 'Aceptar todo',
  'Turn off Accept all': 'Desactivar Aceptar todo',
};

/**
 * Importers share this one object, as it is neither copied nor frozen here: an entry changed at
 * run time by one of them would change for the others as well.
 */
export default es;
